import { PrivateKeyAccount } from "applesauce-accounts/accounts";
import { type ActionRunner, runnerOf } from "./action-runner";

/**
 * For somebody who is signed out and wants to write all the same: one name for one submission, which nobody can tie to
 * the next. Trying again belongs to the same submission, and so to the same runner.
 */
export function createAnonymousActionHub(): ActionRunner {
  return runnerOf(PrivateKeyAccount.generateNew());
}
