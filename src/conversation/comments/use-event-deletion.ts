import type { NostrEvent } from "applesauce-core/helpers/event";
import { useState } from "react";
import type { RepoCoordinate } from "@/events/coordinates";
import { actionRunner } from "@/identity/accounts/action-runner";
import { deleteEventsAction } from "@/identity/actions/react-and-delete-actions";
import { trimToOptional } from "@/lib/text-lists";
import { useAction } from "@/ui/feedback/use-action";

/** What is about to be taken back, once its author has confirmed it. */
interface DeletionQuestion {
  events: readonly NostrEvent[];
  reason: string;
}

export interface EventDeletion {
  /** Undefined while nothing is asked. */
  question: DeletionQuestion | undefined;
  busy: boolean;
  ask: (...events: NostrEvent[]) => void;
  setReason: (reason: string) => void;
  cancel: () => void;
  confirm: () => Promise<void>;
}

/** Takes back what people wrote themselves: a question, a reason if they like, and a way back when it fails. */
export function useEventDeletion(
  repoCoords: readonly RepoCoordinate[],
  failure = { title: "Could not delete event", review: "Review deletion" },
): EventDeletion {
  const [question, setQuestion] = useState<DeletionQuestion>();
  const { busy, run } = useAction(
    ({ events, reason }: DeletionQuestion) =>
      actionRunner.run(deleteEventsAction, events, repoCoords, trimToOptional(reason)),
    { unexplained: "Request failed", recovery: { label: failure.review, action: setQuestion } },
  );

  async function confirm() {
    if (!question || busy) return;
    await run(failure.title, question);
    setQuestion(undefined);
  }

  return {
    question,
    busy,
    ask: (...events) => setQuestion({ events, reason: "" }),
    setReason: (reason) => setQuestion((asked) => asked && { ...asked, reason }),
    cancel: () => setQuestion(undefined),
    confirm,
  };
}
