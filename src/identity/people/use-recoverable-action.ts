import { messageOf } from "@/lib/error-message";
import { useRecoveryToast } from "@/ui/feedback/use-recovery-toast";

/** Runs what a button does; a failure is shown with a way to try again. */
export type Attempt = (failureTitle: string, action: () => Promise<void>) => Promise<void>;

export function useRecoverableAction(): Attempt {
  const { toast } = useRecoveryToast();
  return async (failureTitle, action) => {
    try {
      await action();
    } catch (error) {
      toast({
        title: failureTitle,
        description: messageOf(error, "An unexpected error occurred."),
        variant: "destructive",
        recovery: { action },
      });
    }
  };
}
