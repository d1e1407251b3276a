// @vitest-environment jsdom
import "fake-indexeddb/auto";
import { cleanup, render, screen } from "@testing-library/react";
import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { AccountsProvider } from "applesauce-react/providers";
import type { ReactNode } from "react";
import { afterEach, expect, it, vi } from "vitest";
import { SoftwareApplication } from "@/events/software/software-records";
import { accounts } from "@/identity/accounts/accounts";
import { person } from "../../../world/people";
import { ReleasePublishDialog } from "./release-publish-dialog";

// Replaces the check for versions that exist already with one that is ready at once, so that the
// publish button depends on the other conditions.
vi.mock("./use-release-version-availability", () => ({
  useReleaseVersionAvailability: () => ({ candidateReady: true, publishIfNew: vi.fn() }),
}));

const ada = person("ada");
const account = PrivateKeyAccount.fromKey(ada.secretKey);
// This is the same manager that the wrapper provides, and the applications below are signed with
// the same key, so they count as the account's own.
accounts.addAccount(account);
accounts.setActive(account);
// Each dialog here keeps its release under "kept"; without clearing, one test's release would turn
// up in the next.
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const application = (name: string) =>
  new SoftwareApplication(
    ada.sign({
      kind: 32267,
      tags: [
        ["d", name],
        ["name", name],
      ],
    }),
  );
const [hedge, thorn] = [application("Hedge"), application("Thorn")];

const wrapper = ({ children }: { children: ReactNode }) => (
  <AccountsProvider manager={accounts}>{children}</AccountsProvider>
);
const dialog = (found: readonly SoftwareApplication[], settled: boolean) => (
  <ReleasePublishDialog
    keptAs="kept"
    open
    onOpenChange={() => {}}
    applications={found}
    accountApplications={found}
    accountApplicationsSettled={settled}
    existingReleases={[]}
    gitTags="reading"
    repoCoordinates={[]}
    relayHint={undefined}
    publisherPreflight={undefined}
  />
);
/**
 * Throws when there is no such field, so it also proves that an application is shown at all.
 */
const shownApplication = () => screen.getByRole("combobox", { name: /^Application/ }).textContent;

it("keeps to the application that it showed first, whatever is found later", () => {
  const { rerender } = render(dialog([], false), { wrapper });
  screen.getByText("Looking for your applications…");
  rerender(dialog([thorn], false));
  expect(shownApplication()).toContain("Thorn");
  // Hedge is put before Thorn, so a dialog that took the first of the list again would fail here.
  rerender(dialog([hedge, thorn], true));
  expect(shownApplication()).toContain("Thorn");
});

it("says that there is no application only once all were looked for", () => {
  const { rerender } = render(dialog([], false), { wrapper });
  expect(screen.queryByText("No applications controlled by this account")).toBeNull();
  rerender(dialog([], true));
  screen.getByText("No applications controlled by this account");
});

it("publishes a release begun earlier as no other application while its own may still be found", () => {
  // The chosen version needs no "from": parseKeptRelease tells a typed one by its text and commit.
  const begun = {
    application: hedge.coordinate,
    chosen: { text: "1.0", commit: "" },
    channel: "main",
    notes: "",
  };
  localStorage.setItem("kept", JSON.stringify({ ...begun, files: [] }));
  const publish = () => screen.getByRole<HTMLButtonElement>("button", { name: "Publish release" });
  const { rerender } = render(dialog([thorn], false), { wrapper });
  expect(publish().disabled).toBe(true);
  rerender(dialog([thorn, hedge], false));
  expect(shownApplication()).toContain("Hedge");
  // No files were added, so a lack of files doesn't disable the button.
  expect(publish().disabled).toBe(false);
  // The search has ended without Hedge, so there is nothing left to wait for and the button stays
  // enabled.
  rerender(dialog([thorn], true));
  expect(publish().disabled).toBe(false);
});
