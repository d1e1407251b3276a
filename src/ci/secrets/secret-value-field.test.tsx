// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, it } from "vitest";
import { SecretValueField } from "./secret-value-field";

afterEach(cleanup);

/**
 * Keeps the value as a parent would. The field is controlled, so without this state a pasted text
 * would never show up in it.
 */
function Field({ isShown }: { isShown: boolean }) {
  const [value, setValue] = useState("");
  return (
    <SecretValueField
      id="value"
      placeholder="Value"
      disabled={false}
      {...{ value, isShown }}
      onChange={setValue}
    />
  );
}

/**
 * Looks the element up at each call, because a paste of several lines replaces the input with a
 * text area.
 */
const field = () => screen.getByPlaceholderText<HTMLInputElement | HTMLTextAreaElement>("Value");
/** Browsers save what fields hold, to restore the page: all but passwords and what is marked "off". */
const isSavedWithPage = () => field().type !== "password" && field().autocomplete !== "off";

// Goes through the masked input, the shown input and the text area. The last two aren't of type
// "password", so only autocomplete "off" covers them.
it("keeps a secret out of what browsers save of a page, also while it shows or has many lines", () => {
  const { rerender } = render(<Field isShown={false} />);
  expect(isSavedWithPage()).toBe(false);
  rerender(<Field isShown />);
  expect(isSavedWithPage()).toBe(false);
  fireEvent.paste(field(), { clipboardData: { getData: () => "first line\nsecond line" } });
  expect(field().value).toBe("first line\nsecond line");
  expect(isSavedWithPage()).toBe(false);
});
