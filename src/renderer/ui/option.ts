import { comparableText, wordsOf } from "@riziro/shared/text-search";
import type { ReactNode } from "react";

/** One entry of a list that something is chosen from. */
export interface Option<Value extends string = string> {
  value: Value;
  label: string;
  description?: string;
  icon?: ReactNode;
  /** A word at the end of the row. */
  note?: ReactNode;
  /** Neighbours with the same group stand under one heading. */
  group?: string;
  /** At the end of that heading. */
  groupNote?: ReactNode;
  /** Other words under which people look for it. */
  keywords?: readonly string[];
  disabled?: boolean;
}

export function hasAllWords(text: string, query: string): boolean {
  const { text: words } = comparableText(text);
  return wordsOf(query).every((word) => words.includes(word));
}

/** The options in which every word of the query occurs; in each group, those whose label begins with it come first. */
export function findOptions<Value extends string>(
  options: readonly Option<Value>[],
  query: string,
): readonly Option<Value>[] {
  const words = query.split(/\s+/).flatMap((word) => comparableText(word).text || []);
  if (words.length === 0) return options;
  const found = options.filter(({ value, label, description = "", group = "", keywords = [] }) => {
    // Nothing is found over an empty line.
    return hasAllWords([label, value, description, group, ...keywords].join("\n\n"), query);
  });
  const isBeginning = ({ label }: Option) => comparableText(label).text.startsWith(words[0]!);
  const groups = [...new Set(found.map(({ group }) => group))];
  return groups.flatMap((name) => {
    const members = found.filter(({ group }) => group === name);
    return [...members.filter(isBeginning), ...members.filter((option) => !isBeginning(option))];
  });
}

/** For a query in a person's own words, which nothing on the screen has: "深色模式" finds what is known as "深色". */
export function findKnownWords<Value extends string>(
  options: readonly Option<Value>[],
  query: string,
): readonly Option<Value>[] {
  const close = (text: string) => comparableText(text).text.replaceAll(" ", "");
  const asked = close(query);
  return options.filter(({ label, keywords = [] }) => [label, ...keywords].some((word) => asked.includes(close(word))));
}
