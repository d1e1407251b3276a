interface EarlyResponse {
  readonly response: Promise<Response>;
  /** Ends the request, or the reading of its answer. */
  readonly end: AbortController;
}

/** Answers to what the head of the document asked before the client's code was there. Nothing of it is checked. */
export interface EarlyAnswers {
  readonly events: { readonly relay: string; readonly event: unknown }[];
  /** Told of the events that come after somebody has read the list. */
  onEvent?: (found: EarlyAnswers["events"][number]) => void;
  /** By address and body of the request. */
  readonly responses: Map<string, EarlyResponse>;
}

declare global {
  var earlyAnswers: EarlyAnswers | undefined;
}

/** The answer to a request that was sent early; each is there once. It may have failed. */
export function takeEarlyResponse(url: string, body: unknown): EarlyResponse | undefined {
  const responses = globalThis.earlyAnswers?.responses;
  const key = `${url} ${body}`;
  const early = responses?.get(key);
  responses?.delete(key);
  return early;
}
