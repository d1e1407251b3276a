import { map, Observable, Subject, share, take } from "rxjs";
import { gather } from "@/lib/gather";

/** Gathers requests for a while and runs them together. Each who asked gets what was made for the whole batch. */
export function batchLookUps<Request, Batch>(
  waitMs: number,
  size: number,
  run: (requests: Request[]) => Batch,
): (request: Request) => Observable<Batch> {
  const requests$ = new Subject<Request>();
  const batches$ = requests$.pipe(gather(waitMs, size), map(run), share());
  return (request) =>
    new Observable((subscriber) => {
      subscriber.add(batches$.pipe(take(1)).subscribe(subscriber));
      requests$.next(request); // only now: the request that fills a batch sets it off at once
    });
}
