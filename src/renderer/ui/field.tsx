import { createContext, use, useId, useMemo, type ReactNode } from "react";

/** What a control says about itself: who names it, who describes it, whether its value is accepted. */
export interface FieldMarks {
  id: string;
  "aria-labelledby"?: string;
  "aria-describedby"?: string;
  "aria-invalid"?: true;
}

export interface FieldText {
  /** Stands above the control. A control in a `SettingRow` is named by the row and needs none. */
  label?: string;
  description?: ReactNode;
  /** What is wrong with the value, in one sentence. */
  error?: string;
}

interface RowMarks {
  controlId: string;
  labelId: string;
  label: string | undefined;
  descriptionId: string | undefined;
}

const RowContext = createContext<RowMarks | null>(null);

export const NamedByRow = RowContext.Provider;

interface FieldProps extends FieldText {
  /** A name for screen readers where nothing visible names the control. */
  name?: string;
  children(marks: FieldMarks, name: string): ReactNode;
}

/** A control with its label above, and its description and error below. */
export function Field({ label, description, error, name, children }: FieldProps) {
  const id = useId();
  const row = use(RowContext);
  const isNamedByRow = label === undefined && name === undefined && row !== null;
  const marks = useMemo(() => {
    const describedBy = [
      description ? `${id}-description` : isNamedByRow ? row.descriptionId : undefined,
      error ? `${id}-error` : undefined,
    ].filter(Boolean);
    return {
      id: isNamedByRow ? row.controlId : id,
      ...(label !== undefined && { "aria-labelledby": `${id}-label` }),
      ...(isNamedByRow && { "aria-labelledby": row.labelId }),
      ...(describedBy.length > 0 && { "aria-describedby": describedBy.join(" ") }),
      ...(error && { "aria-invalid": true as const }),
    };
  }, [id, label, description, error, isNamedByRow, row]);

  const control = children(marks, label ?? name ?? row?.label ?? "");
  if (label === undefined && !description && !error) return control;
  return (
    <div className="flex w-full min-w-0 flex-col gap-1.5">
      {label !== undefined && (
        <label id={`${id}-label`} htmlFor={marks.id} className="text-control font-medium">
          {label}
        </label>
      )}
      {control}
      {error && (
        <p id={`${id}-error`} role="alert" className="text-caption wrap-anywhere text-danger">
          {error}
        </p>
      )}
      {description && (
        <p id={`${id}-description`} className="text-caption wrap-anywhere text-muted-foreground">
          {description}
        </p>
      )}
    </div>
  );
}
