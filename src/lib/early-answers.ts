/** Answers to what the head of the document asked before the client's code was there. Nothing of it is checked. */
export interface EarlyAnswers {
  readonly events: { readonly relay: string; readonly event: unknown }[];
  /** Told of the events that come after somebody has read the list. */
  onEvent?: (found: EarlyAnswers["events"][number]) => void;
  /** By address and body of the request. */
  readonly responses: Map<string, Promise<Response>>;
}

declare global {
  var earlyAnswers: EarlyAnswers | undefined;
}

/** The answer to a request that was sent early; each is there once. It may have failed. */
export function takeEarlyResponse(url: string, body: unknown): Promise<Response> | undefined {
  const responses = globalThis.earlyAnswers?.responses;
  const key = `${url} ${body}`;
  const response = responses?.get(key);
  responses?.delete(key);
  return response;
}
