/*
 * Shows the outcome of a connection test as an icon beside a selectable message.
 */
import { CircleAlert, CircleCheck, CircleSlash } from "lucide-react";

/** What came of trying a connection. */
export function TestResult({
  success,
  cancelled,
  message,
}: {
  success: boolean;
  cancelled?: boolean;
  message: string;
}) {
  // Success wins over `cancelled`. Without success, `cancelled` gives the muted slash, and its
  // absence the alert in the danger colour.
  const [Icon, tone] = success
    ? ([CircleCheck, "text-success"] as const)
    : cancelled
      ? ([CircleSlash, "text-muted-foreground"] as const)
      : ([CircleAlert, "text-danger"] as const);
  return (
    <p className="flex gap-2 text-control select-text">
      <Icon aria-hidden className={`mt-0.5 size-4 shrink-0 ${tone}`} />
      <span className="min-w-0 wrap-anywhere">{message}</span>
    </p>
  );
}
