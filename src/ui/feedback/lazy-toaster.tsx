import { useEffect } from "react";
import { idleTime } from "@/lib/hand-back-thread";
import { LazyPart, useLazyPart } from "../lazy-part";
import { useToast } from "./toast-store";

const toaster = new LazyPart(
  async () => (await import("./toaster")).Toaster,
  () => null,
);

function OpenToaster() {
  const Toaster = useLazyPart(toaster);
  return Toaster && <Toaster />;
}

/** No message comes with the first picture, so what draws them doesn't either. */
export function LazyToaster() {
  const shown = useToast();
  useEffect(() => {
    void idleTime().then(() => toaster.preload());
  }, []);
  return shown && <OpenToaster />;
}
