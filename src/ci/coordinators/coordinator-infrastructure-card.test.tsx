// @vitest-environment jsdom
import { render, screen } from "@testing-library/react";
import { expect, it, vi } from "vitest";
import { CoordinatorInfrastructureCard } from "./coordinator-infrastructure-card";

it("takes nobody's page on a host for the host's own service", () => {
  // The stub fails any request, so the test needs no network. The name carries a path after its
  // host; it must be turned down before a lookup starts, which the last expectation checks.
  const fetched = vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("no network"));
  render(
    <CoordinatorInfrastructureCard
      pubkey={"a".repeat(64)}
      overview={undefined}
      nip05="_@pages.example/~stranger"
      graspDomainHint={undefined}
    />,
  );
  expect(screen.getByText("No linked service domain is available yet.")).toBeTruthy();
  expect(fetched).not.toHaveBeenCalled();
});
