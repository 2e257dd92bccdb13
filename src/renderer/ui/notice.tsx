import { CircleAlert, CircleCheck, Info, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";

const tones = {
  info: { Icon: Info, surface: "border-primary/20 bg-primary-soft", icon: "text-primary" },
  success: { Icon: CircleCheck, surface: "border-success/20 bg-success-soft", icon: "text-success" },
  warning: { Icon: TriangleAlert, surface: "border-warning/20 bg-warning-soft", icon: "text-warning" },
  danger: { Icon: CircleAlert, surface: "border-danger/20 bg-danger-soft", icon: "text-danger" },
};

interface NoticeProps {
  tone?: keyof typeof tones;
  title?: string;
  /** What the reader can do about it. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Something to know before going on, in the place that it is about. What passes by itself is a `toast`. */
export function Notice({ tone = "info", title, actions, children }: NoticeProps) {
  const { Icon, surface, icon } = tones[tone];
  return (
    <div
      role={tone === "danger" ? "alert" : "status"}
      className={`flex items-start gap-2.5 rounded-md border px-3 py-2.5 text-control ${surface}`}
    >
      <Icon aria-hidden className={`mt-0.5 size-4 shrink-0 ${icon}`} />
      <div className="min-w-0 flex-1 wrap-anywhere">
        {title && <p className="font-medium">{title}</p>}
        <div className={title && "text-muted-foreground"}>{children}</div>
        {actions && <div className="mt-2 flex flex-wrap gap-2">{actions}</div>}
      </div>
    </div>
  );
}
