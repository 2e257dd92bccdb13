import { createContext, use, useId, type ReactNode } from "react";

/** What a control says about itself: who names it, who describes it, whether its value is accepted. */
interface FieldMarks {
  id: string;
  "aria-labelledby": string | undefined;
  "aria-describedby": string | undefined;
  "aria-invalid": true | undefined;
}

export interface FieldText {
  id?: string;
  /** Stands above the control. A control in a `SettingRow` is named by the row and needs none. */
  label?: string;
  /** Behind the label: "*" for what must be filled in, or a word on it. */
  labelMark?: ReactNode;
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

/** Lets a row name the control in it. */
export const NamedByRow = RowContext.Provider;
export const useSurroundingRow = (): RowMarks | null => use(RowContext);

interface FieldProps extends FieldText {
  /** A name for screen readers where nothing visible names the control. */
  name?: string;
  children(marks: FieldMarks, name: string): ReactNode;
}

/** A control with its label above, and its description and error below. */
export function Field({ id, label, labelMark, description, error, name, children }: FieldProps) {
  const ownId = useId();
  const surroundingRow = useSurroundingRow();
  const row = label === undefined && name === undefined ? surroundingRow : null;
  const controlId = id ?? row?.controlId ?? ownId;
  const describedBy = [description ? `${ownId}-description` : row?.descriptionId, error && `${ownId}-error`];

  const control = children(
    {
      id: controlId,
      "aria-labelledby": label === undefined ? row?.labelId : `${ownId}-label`,
      "aria-describedby": describedBy.filter(Boolean).join(" ") || undefined,
      "aria-invalid": error ? true : undefined,
    },
    label ?? name ?? row?.label ?? "",
  );
  // The control stays the same element when a text comes or goes: somebody may be writing in it.
  const isAlone = label === undefined && !description && !error;
  return (
    <div data-setting={label && ""} className={isAlone ? "contents" : "flex w-full min-w-0 flex-col gap-1.5"}>
      {label !== undefined && (
        <label id={`${ownId}-label`} htmlFor={controlId} className="text-control font-medium">
          {label}
          {labelMark}
        </label>
      )}
      {control}
      {error && (
        <p id={`${ownId}-error`} role="alert" className="w-0 min-w-full text-caption wrap-anywhere text-danger">
          {error}
        </p>
      )}
      {description && (
        <p id={`${ownId}-description`} className="text-caption wrap-anywhere text-muted-foreground">
          {description}
        </p>
      )}
    </div>
  );
}
