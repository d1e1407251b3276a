import { use$ } from "applesauce-react/hooks/use-$";
import { map, type Observable } from "rxjs";

/**
 * The newest value of a stream about a subject, which its key names. When the subject changes there is nothing until the
 * new stream tells: what is known of one signer must not show for another, not even for a moment.
 */
export function useStreamOf<Value>(
  key: string | undefined,
  watch: () => Observable<Value>,
): Value | undefined {
  const latest = use$(
    () => (key === undefined ? undefined : watch().pipe(map((value) => ({ key, value })))),
    [key],
  );
  return latest?.key === key ? latest?.value : undefined;
}
