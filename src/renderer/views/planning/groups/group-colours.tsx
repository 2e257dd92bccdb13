/*
 * Offers a fixed palette as round toggle buttons, of which at most one is pressed. The parent
 * holds the colour, and arrives at "none" by a second click on the pressed button. `Field`
 * provides the attributes that tie the toolbar to its label, and `moveFocus` handles its keys.
 */
import { Field } from "../../../ui/field";
import { moveFocus } from "../../../ui/move-focus";

/** Each is dark enough for white text on it, and light enough to be told from the others in the dark. */
const colours = [
  { value: "#2563eb", label: "蓝" },
  { value: "#0f766e", label: "青" },
  { value: "#15803d", label: "绿" },
  { value: "#b45309", label: "琥珀" },
  { value: "#c2410c", label: "橙" },
  { value: "#be123c", label: "红" },
  { value: "#7c3aed", label: "紫" },
  { value: "#52525b", label: "灰" },
];

/**
 * `null` means no colour. Values are compared as exact strings, so a colour from outside the
 * palette leaves no button pressed.
 */
export function GroupColours({ value, onChange }: { value: string | null; onChange(colour: string | null): void }) {
  return (
    <Field label="颜色">
      {(marks) => (
        <div role="toolbar" {...marks} onKeyDown={moveFocus} className="flex flex-wrap gap-2">
          {colours.map((colour) => (
            <button
              key={colour.value}
              type="button"
              aria-label={colour.label}
              aria-pressed={colour.value === value}
              onClick={() => onChange(colour.value === value ? null : colour.value)}
              style={{ backgroundColor: colour.value }}
              className="size-6 rounded-full outline-offset-2 outline-ring aria-pressed:outline-2"
            />
          ))}
        </div>
      )}
    </Field>
  );
}
