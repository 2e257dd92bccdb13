import { useId } from "react";
import { PresetValuePicker, type PickerItem } from "./value-picker";

interface CapabilityPickerProps {
  title: string;
  description: string;
  /** Null while they are being read. */
  items: readonly PickerItem[] | null;
  /** Null follows the base, and without a choice of its own allows all of them. */
  allowed: readonly string[] | null;
  inherited: readonly string[] | undefined;
  inheritedFrom: string | undefined;
  emptyHint: string;
  onChange(allowed: readonly string[] | null): void;
}

/** Which Skills or servers an agent has under the preset. */
export function CapabilityPicker(props: CapabilityPickerProps) {
  const { title, description, items, allowed: chosen, inherited, inheritedFrom, emptyHint, onChange } = props;
  const allowed = chosen ?? inherited ?? null;
  const id = useId();
  const known = items ?? [];
  const isKnown = (value: string) => known.some((item) => item.value === value);
  const missing = (allowed ?? []).filter((value) => !isKnown(value));
  // What is gone stays in the list, so that it can be taken out.
  const all = [...known, ...missing.map((value) => ({ value, label: value, hint: "当前工作区没有它" }))];
  const selected = new Set(allowed ?? all.map(({ value }) => value));
  // The base's own choice is none, so that it follows the base from then on.
  const isInherited = (values: readonly string[]) =>
    values.length === inherited?.length && values.every((value) => inherited.includes(value));
  const choose = (values: readonly string[]) => onChange(isInherited(values) ? null : values);
  return (
    <section aria-labelledby={id} className="flex flex-col gap-2">
      <div>
        <h3 id={id} className="text-control font-medium">
          {title}
        </h3>
        <p className="text-caption text-muted-foreground">
          {description}
          {allowed === null
            ? "现在全部可用，以后新增的也可用。"
            : chosen === null
              ? `现在沿用“${inheritedFrom}”的选择。`
              : "现在只有选中的可用。"}
        </p>
      </div>
      <PresetValuePicker
        items={all}
        selected={selected}
        searchable={all.length > 8}
        emptyHint={items === null ? "正在加载…" : all.length === 0 ? emptyHint : "没有匹配的项目"}
        onToggle={(value) => {
          const others = [...selected].filter((other) => other !== value);
          choose(selected.has(value) ? others : [...others, value]);
        }}
        onSelectAll={() => (inherited ? choose(all.map(({ value }) => value)) : onChange(null))}
        onClear={() => choose([])}
      />
    </section>
  );
}
