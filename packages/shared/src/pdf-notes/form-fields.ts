/** What the PDF library tells of an annotation; all of this only of a form's field. */
export interface FormField {
  fieldName?: string;
  /** The name for people. */
  alternativeText?: string;
  fieldValue?: string | string[] | null;
  hidden?: boolean;
  password?: boolean;
  checkBox?: boolean;
  radioButton?: boolean;
  /** The value that the field has when this box, or this button, is the chosen one. */
  exportValue?: string;
  buttonValue?: string;
  options?: { exportValue: string; displayValue: string }[];
}

export function fieldValue(field: FormField): { name: string; value: string } {
  const value = field.hidden || field.password ? "" : shownValue(field);
  return { name: field.alternativeText || readableName(field.fieldName ?? ""), value };
}

function shownValue({ fieldValue, options, ...field }: FormField): string {
  if (field.checkBox || field.radioButton) {
    if (!fieldValue || fieldValue === "Off" || fieldValue !== (field.exportValue ?? field.buttonValue)) return "";
    return /^(yes|on)$/i.test(fieldValue) ? "已勾选" : `已勾选（${readableName(fieldValue)}）`;
  }
  const shown = (value: string) => options?.find(({ exportValue }) => exportValue === value)?.displayValue ?? value;
  return [fieldValue ?? []].flat().map(shown).join("、").replace(/\r\n?/g, "\n").trim();
}

/** Some programs write Chinese names as "#E5#A7#93". */
const readableName = (name: string) =>
  name.replace(/(?:#[89A-F][\dA-F]){2,}/g, (bytes) => {
    try {
      return decodeURIComponent(bytes.replaceAll("#", "%"));
    } catch {
      return bytes;
    }
  });
