/*
 * Lays out one setting and makes the ids that tie its label, description and control together. The
 * visible texts carry their ids, and the same set goes through NamedByRow to the control, so the
 * caller passes none.
 */
import { useId, useMemo, type ReactNode } from "react";
import { NamedByRow } from "./field";

interface SettingRowProps {
  label: ReactNode;
  icon?: ReactNode;
  description?: ReactNode;
  /** The control. One that has no label of its own is named by the row. */
  children?: ReactNode;
}

/** One setting: what it is on the left, its control on the right. */
export function SettingRow({ label, icon, description, children }: SettingRowProps) {
  const id = useId();
  // Stays the same object until the id, label or description changes; a label written as inline
  // JSX is new whenever the caller renders, and leaves `label` undefined. Without a description no
  // id is given out, as no element would carry it.
  const marks = useMemo(
    () => ({
      controlId: `${id}-control`,
      labelId: `${id}-label`,
      label: typeof label === "string" ? label : undefined,
      descriptionId: description ? `${id}-description` : undefined,
    }),
    [id, label, description],
  );
  return (
    <div
      data-setting
      className="flex min-h-12 flex-wrap items-center justify-end gap-x-3 gap-y-2 px-4 py-2.5 [--choice-width:auto] [--field-width:240px]"
    >
      {icon && <span className="flex shrink-0 items-center text-muted-foreground">{icon}</span>}
      <div className="flex min-w-0 flex-1 basis-48 flex-col gap-2.5 py-1">
        <label id={marks.labelId} htmlFor={marks.controlId} className="trimmed text-control wrap-anywhere">
          {label}
        </label>
        {description && (
          <div id={marks.descriptionId} className="trimmed text-caption wrap-anywhere text-muted-foreground">
            {description}
          </div>
        )}
      </div>
      {children && (
        <div className="flex max-w-full shrink-0 items-center gap-2">
          <NamedByRow value={marks}>{children}</NamedByRow>
        </div>
      )}
    </div>
  );
}
