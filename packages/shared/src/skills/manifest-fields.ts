/**
 * The forms that a field of a card can have. A check returns the clean value; a value that is wrong is reported and
 * left out, so that one slip of a pen never costs the whole card.
 */
import { isRecord } from "../foreign-input";
import type { SkillManifestIssue } from "./manifest";

/**
 * Undefined means that the field is left out, whether it was absent or wrong; only a call of
 * `report` tells the two apart.
 */
export type FieldCheck = (value: unknown, field: string, report: (issue: SkillManifestIssue) => void) => unknown;

/** What must hold besides the form: the fault, or undefined. */
type Rule<Value> = (value: Value) => string | undefined;

const SHORT_TEXT = 200;
const LIST_ITEMS = 100;
const LIST_ITEM_LENGTH = 160;

/**
 * The bound counts the untrimmed text, so 200 letters and a space are too many for the default.
 * `rule` sees the trimmed text, and `code` marks only the faults that `rule` finds: a wrong type
 * or length stays `invalid-field`.
 */
export function text(bound = SHORT_TEXT, rule?: Rule<string>, code = "invalid-field"): FieldCheck {
  return (value, field, report) => {
    if (value === undefined) return undefined;
    if (!isText(value, bound)) {
      report(fault(field, `${field} 应为 1-${bound} 字符的非空字符串`));
      return undefined;
    }
    const message = rule?.(value.trim());
    if (message) report({ ...fault(field, message), code });
    return message ? undefined : value.trim();
  };
}

/**
 * Reports an absent value, which the other checks here let pass in silence. A value that is
 * present but wrong gets only the reports of `check`.
 */
export function required(check: FieldCheck): FieldCheck {
  return (value, field, report) => {
    if (value !== undefined) return check(value, field, report);
    report(fault(field, `${field} 不能为空`));
    return undefined;
  };
}

export function list(rule?: Rule<readonly string[]>): FieldCheck {
  return (value, field, report) => {
    if (value === undefined) return undefined;
    // One bad item costs the whole list: `["a", ""]` is dropped, not shortened to `["a"]`. Items
    // are counted before repetitions go, so 101 equal ones are too many.
    if (!Array.isArray(value) || value.length > LIST_ITEMS || !value.every((item) => isText(item, LIST_ITEM_LENGTH))) {
      report(fault(field, `${field} 应为不超过 ${LIST_ITEMS} 项的短字符串数组`));
      return undefined;
    }
    // Trimming has to come before the Set: only then do " 周报" and "周报" become one item, which
    // keeps the place of the first.
    const items = Object.freeze([...new Set(value.map((item) => item.trim()))]);
    const message = rule?.(items);
    if (message) report(fault(field, message));
    return message ? undefined : items;
  };
}

export function flag(message: string): FieldCheck {
  return (value, field, report) => {
    if (value === undefined || typeof value === "boolean") return value;
    report(fault(field, message));
    return undefined;
  };
}

/**
 * A wrong field inside costs only itself, so an object whose single field is bad comes back as
 * `{}` and not as undefined. The result is itself a FieldCheck, so records can be nested.
 */
export function record(fields: Readonly<Record<string, FieldCheck>>): FieldCheck {
  return (value, field, report) => {
    if (value === undefined) return undefined;
    if (!isRecord(value)) {
      report(fault(field, `${field} 应为对象`));
      return undefined;
    }
    reportUnknownKeys(value, Object.keys(fields), field, report);
    return checkFields(value, fields, field, report);
  };
}

export function checkFields(
  value: Readonly<Record<string, unknown>>,
  fields: Readonly<Record<string, FieldCheck>>,
  parent: string,
  report: (issue: SkillManifestIssue) => void,
): Record<string, unknown> {
  const clean: Record<string, unknown> = {};
  for (const [key, check] of Object.entries(fields)) {
    // An inherited property is not taken for something that the card says. Absent keys still go to
    // their check, or `required` could not report them.
    const given = Object.hasOwn(value, key) ? value[key] : undefined;
    const kept = check(given, pathOf(parent, key), report);
    // The key is left out, not set to undefined, so that spreading the result over defaults does
    // not wipe them out.
    if (kept !== undefined) clean[key] = kept;
  }
  return clean;
}

/** A card of a later version may hold more: that is worth a word, and no reason to refuse it. */
export function reportUnknownKeys(
  value: object,
  known: readonly string[],
  parent: string,
  report: (issue: SkillManifestIssue) => void,
): void {
  for (const key of Object.keys(value).filter((key) => !known.includes(key))) {
    const field = pathOf(parent, key);
    report({ code: "unknown-field", severity: "warning", field, message: `未知字段: ${field}` });
  }
}

export function fault(field: string, message: string): SkillManifestIssue {
  return { code: "invalid-field", severity: "error", field, message };
}

function isText(value: unknown, bound: number): value is string {
  return typeof value === "string" && value.trim() !== "" && value.length <= bound;
}

function pathOf(parent: string, key: string): string {
  // The top level passes an empty parent, which gives `policy` there and `policy.implicit` one
  // level down.
  return parent ? `${parent}.${key}` : key;
}
