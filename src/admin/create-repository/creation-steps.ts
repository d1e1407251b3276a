/** What a new repository goes through, in order. */
export const REPOSITORY_CREATION_STEPS = [
  { key: "checking-relays", label: "Checking repository identifier" },
  { key: "building-commit", label: "Building initial commit" },
  { key: "signing-events", label: "Signing events" },
  { key: "publishing-announcement", label: "Publishing repository announcement" },
  { key: "publishing-state", label: "Publishing repository state" },
  { key: "pushing", label: "Pushing git data" },
] as const;

export type CreationStep = (typeof REPOSITORY_CREATION_STEPS)[number]["key"];

/** One that didn't take the code, while others did. */
export interface ServerWithoutCode {
  readonly address: string;
  /** Another push may end alike. */
  readonly hasRefused: boolean;
}

export type RepositoryCreationState =
  | { readonly step: "idle" }
  | { readonly step: CreationStep }
  | {
      readonly step: "done";
      readonly identifier: string;
      readonly serversWithoutCode: readonly ServerWithoutCode[];
    }
  | {
      readonly step: "error";
      readonly failedStep: CreationStep;
      readonly error: string;
      /** The events are out already: the same ones can be sent again, with the code that they name. */
      readonly mayRetryPush: boolean;
    };
