/*
 * Lets people choose which application a release belongs to, or offers ways to get one where the
 * account has none. Both components keep no state: the parent passes in what is selected or
 * settled and reacts to the callbacks. An application can be picked only if its pubkey is the one
 * passed in; the others stay in the list, disabled.
 */
import type { ReactNode } from "react";
import type { SoftwareApplication } from "@/events/software/software-records";
import { Button } from "@/ui/controls/button";
import { Field } from "@/ui/controls/field";
import {
  Select,
  SelectContent,
  SelectItem,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from "@/ui/controls/select";

/**
 * Shares one set of values with the application coordinates in the select, so it must never equal
 * one of them.
 */
const ADD_APPLICATION_CHOICE = "add-application";

/** Picks what is released. */
export function ApplicationField({
  applications,
  selected,
  pubkey,
  onSelect,
  onAdd,
  disabled,
}: {
  applications: readonly SoftwareApplication[];
  selected: SoftwareApplication;
  /**
   * While this is undefined it matches no publisher, so each application is disabled, but adding
   * another one still works.
   */
  pubkey: string | undefined;
  onSelect: (coordinate: string) => void;
  onAdd: () => void;
  disabled: boolean;
}) {
  // The value comes from the selected application alone. Choosing the last entry therefore calls
  // onAdd without ever becoming the selection, and the field goes on showing the application it
  // had.
  return (
    <Field
      label="Application"
      required
      hint="Only the application publisher can sign its releases and software assets."
    >
      {(field) => (
        <Select
          value={selected.coordinate}
          onValueChange={(choice) => (choice === ADD_APPLICATION_CHOICE ? onAdd() : onSelect(choice))}
          disabled={disabled}
        >
          <SelectTrigger {...field}>
            <SelectValue placeholder="Select an application" />
          </SelectTrigger>
          <SelectContent>
            {applications.map((application) => (
              <SelectItem
                key={application.coordinate}
                value={application.coordinate}
                disabled={application.pubkey !== pubkey}
              >
                {application.name} ({application.appId})
                {application.pubkey !== pubkey && " — another publisher"}
              </SelectItem>
            ))}
            <SelectSeparator />
            <SelectItem value={ADD_APPLICATION_CHOICE}>Add another application…</SelectItem>
          </SelectContent>
        </Select>
      )}
    </Field>
  );
}

/** Stands in the place of the form for those who publish nothing yet. */
export function NoOwnApplication({
  settled,
  onAdd,
  onLink,
}: {
  /**
   * False while the search still runs: the text says so and linking is busy, but an application
   * can be added already.
   */
  settled: boolean;
  onAdd: () => void;
  onLink: () => void;
}): ReactNode {
  return (
    <div className="space-y-4 rounded-md border border-dashed px-4 py-6 text-center">
      <div className="space-y-1">
        <p role="status" className="font-medium">
          {settled ? "No applications controlled by this account" : "Looking for your applications…"}
        </p>
        <p className="text-sm text-muted">
          Only the pubkey that created an application can publish its releases and software assets. Add an
          application, link one you already publish on Zapstore, or go back and switch accounts.
        </p>
      </div>
      <div className="flex flex-wrap justify-center gap-2">
        <Button onClick={onAdd}>Add application</Button>
        <Button variant="outline" busy={!settled} onClick={onLink}>
          Link existing Zapstore application
        </Button>
      </div>
    </div>
  );
}
