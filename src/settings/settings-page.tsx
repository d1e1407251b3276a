/*
 * Lays out the settings page as a column of independent sections, to which it passes no props. Its
 * only logic is the jump to the private Git services when the URL's hash asks for them.
 */
import { useEffect } from "react";
import { useLocation } from "react-router";
import { PageHead } from "@/ui/page-head";
import {
  FallbackRelaysSection,
  LookupRelaysSection,
  RemoteSignerRelaysSection,
} from "./device-relay-sections";
import { EventFetchingStrategySection } from "./event-fetching-strategy-section";
import { GraspServersSection } from "./grasp-servers-section";
import { LightningWalletSection } from "./lightning-wallet-section";
import { InboxRelaysSection, OutboxRelaysSection } from "./personal-relay-sections";
import { PrivateGitServicesSection } from "./private-git-services-section";

export function SettingsPage() {
  const { hash } = useLocation();
  useEffect(() => {
    // slice(1) drops the "#", which leaves "private-git-services", the id that
    // PrivateGitServicesSection gives its section. Effects run after the page is in the document,
    // so the element can be found by then; if it is not there, nothing scrolls. The two spellings
    // must change together, and other hashes are ignored.
    if (hash === "#private-git-services") document.getElementById(hash.slice(1))?.scrollIntoView();
  }, [hash]);
  return (
    <div className="mx-auto flex max-w-3xl flex-col gap-4 px-4 py-6">
      <PageHead title="Settings" description="Manage relay configurations and application settings." />
      <div>
        <h1 className="text-xl font-semibold">Settings</h1>
        <p className="text-muted">Manage your relay configurations for the application.</p>
      </div>
      <EventFetchingStrategySection />
      <LightningWalletSection />
      <GraspServersSection />
      <PrivateGitServicesSection />
      <LookupRelaysSection />
      <RemoteSignerRelaysSection />
      <OutboxRelaysSection />
      <InboxRelaysSection />
      <FallbackRelaysSection />
    </div>
  );
}
