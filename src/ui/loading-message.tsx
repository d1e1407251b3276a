import { LoaderCircle } from "lucide-react";

/** Shows itself only after a second, so that a quick redirect never flashes it. */
export function LoadingMessage({ message }: { message: string }) {
  return (
    <div
      role="status"
      className="flex min-h-[50dvh] animate-fade-in flex-col items-center justify-center gap-3 p-6 text-muted [animation-delay:1000ms] [animation-duration:300ms] [animation-fill-mode:both]"
    >
      <LoaderCircle className="size-6 animate-spin" aria-hidden />
      <p>{message}</p>
    </div>
  );
}
