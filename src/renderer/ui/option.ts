import type { ReactNode } from "react";

/** One entry of a select or combobox. */
export interface Option<Value extends string = string> {
  value: Value;
  label: string;
  description?: string;
  icon?: ReactNode;
  /** Neighbours with the same group stand under one heading. */
  group?: string;
  /** Other words under which people look for it. */
  keywords?: readonly string[];
  disabled?: boolean;
}

/** The options in which every word of the query occurs; those whose label begins with it come first. */
export function findOptions<Value extends string>(
  options: readonly Option<Value>[],
  query: string,
): readonly Option<Value>[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  if (words.length === 0) return options;
  const found = options.filter(({ value, label, description = "", keywords = [] }) => {
    const text = [label, value, description, ...keywords].join("\n").toLowerCase();
    return words.every((word) => text.includes(word));
  });
  const isBeginning = ({ label }: Option) => label.toLowerCase().startsWith(words[0]!);
  return [...found.filter(isBeginning), ...found.filter((option) => !isBeginning(option))];
}

/** The place that a key moves to, past what is disabled; at either end it goes round. -1 when nothing can be chosen. */
export function moveInOptions(options: readonly Option[], from: number, key: "first" | "last" | "next" | "previous") {
  const step = key === "first" || key === "next" ? 1 : -1;
  const start = key === "first" ? -1 : key === "last" ? options.length : from;
  for (let distance = 1; distance <= options.length; distance++) {
    const place = (start + step * distance + 2 * options.length) % options.length;
    if (!options[place]!.disabled) return place;
  }
  return -1;
}
