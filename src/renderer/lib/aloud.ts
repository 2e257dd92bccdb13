import { failureText } from "./failure-text";
import { toast } from "./toast";

/** True when it has worked. Otherwise a notice says so, in the host's words. */
export function aloud(failure: string, work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    (error: unknown) => {
      toast.error(failure, { description: failureText(error) });
      return false;
    },
  );
}
