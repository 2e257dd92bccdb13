/*
 * Turns an unknown value into a manifest that holds only usable fields, together with a list of
 * what was wrong. `validateSkillManifest` first settles whether the value is an object with a
 * schema version it can read, and only then runs the table `fields`, which is built from the
 * checks in `manifest-fields`. A wrong field is reported and dropped, while a failure of those
 * first two steps yields issues and no manifest.
 */
import { isRecord } from "../foreign-input";
import { assertSafePathSegment } from "../paths";
import { TOOL_GROUP_IDS } from "../product-tools";
import {
  SKILL_MANIFEST_SCHEMA_VERSION,
  SKILL_MANIFEST_SURFACES,
  SKILL_PROVENANCE_KINDS,
  type SkillManifest,
  type SkillManifestIssue,
} from "./manifest";
import {
  checkFields,
  fault,
  flag,
  list,
  record,
  reportUnknownKeys,
  required,
  text,
  type FieldCheck,
} from "./manifest-fields";

interface SkillManifestValidation {
  /** Absent only when nothing of the card can be used. */
  manifest?: SkillManifest;
  /**
   * In the order in which they were found, and possibly not empty even when there is a manifest.
   */
  issues: SkillManifestIssue[];
}

const LONG_TEXT = 2000;

/**
 * Stands outside the table because its entry there wraps this check to add a default kind.
 */
const provenance = record({
  kind: required(
    text(32, (kind) => (SKILL_PROVENANCE_KINDS.some((known) => known === kind) ? undefined : `未知来源类型: ${kind}`)),
  ),
  id: text(),
  contentHash: text(128),
});

/**
 * Serves as the list of known keys as well: a key without an entry here is reported as unknown and
 * never reaches the manifest. Faults are reported in the order of the entries.
 */
const fields: Readonly<Record<string, FieldCheck>> = {
  slug: text(undefined, mustMatch(/^[a-z0-9-]+$/, "slug 只能是小写字母、数字与连字符")),
  name: text(),
  description: text(LONG_TEXT),
  version: text(64, mustMatch(semanticVersion(), "version 应为 semver（如 1.2.3）")),
  interface: record({
    displayName: text(),
    shortDescription: text(LONG_TEXT),
    defaultPrompt: text(500),
    icon: text(
      undefined,
      (path) => (staysInside(path) ? undefined : "icon 必须是 Skill 目录内的相对路径"),
      "unsafe-path",
    ),
    brandColor: text(16, mustMatch(/^#([0-9a-f]{3}|[0-9a-f]{6})$/i, "brandColor 应为 #rgb 或 #rrggbb")),
  }),
  policy: record({
    implicit: flag("implicit 应为布尔值"),
    surfaces: list(onlyOf(new Set(SKILL_MANIFEST_SURFACES), "未知表面")),
  }),
  triggers: record({ keywords: list(), excludeKeywords: list() }),
  dependencies: record({
    toolGroups: list(onlyOf(new Set(TOOL_GROUP_IDS), "未知能力组")),
    tools: list(),
    mcpServers: list(),
    commands: list(),
  }),
  requires: record({
    hostClasses: list((classes) =>
      classes.some((name) => /\s/.test(name)) ? "宿主语义类不能包含空白字符" : undefined,
    ),
  }),
  // The default comes first in the spread, so a valid kind replaces it. `provenance: {}` gives
  // `bundled` and still reports the missing kind, while a card without provenance gets none.
  provenance: (value, field, report) => {
    const given = provenance(value, field, report);
    return isRecord(given) ? { kind: "bundled", ...given } : given;
  },
};

/** The groups of a card, which a patch merges key by key. */
export const SKILL_MANIFEST_GROUPS = [
  "interface",
  "policy",
  "triggers",
  "dependencies",
  "requires",
  "provenance",
] as const satisfies readonly (keyof SkillManifest)[];

/** Never throws. What the issues mean is for the caller to decide. */
export function validateSkillManifest(card: unknown): SkillManifestValidation {
  const issues: SkillManifestIssue[] = [];
  const report = (issue: SkillManifestIssue) => void issues.push(issue);
  if (!isRecord(card)) {
    report({ code: "not-an-object", severity: "error", message: "SKILL.json 顶层应为对象" });
    return { issues };
  }
  // Comes before the schema version is read, so a card refused for its version can still carry
  // warnings about unknown keys. `schemaVersion` is added by hand because the table has no entry
  // for it.
  reportUnknownKeys(card, ["schemaVersion", ...Object.keys(fields)], "", report);
  const schemaVersion = readSchemaVersion(card.schemaVersion, report);
  if (schemaVersion === undefined) return { issues };

  // The cast hides mismatches from the compiler: each check in the table must return the type that
  // `SkillManifest` declares for its key.
  const manifest = { schemaVersion, ...checkFields(card, fields, "", report) } as SkillManifest;
  const shortDescription = manifest.interface?.shortDescription;
  // Compares the cleaned values, so a description that was dropped, or that differs only in outer
  // blanks, raises no warning.
  if (shortDescription && manifest.description && shortDescription !== manifest.description) {
    const message =
      "description 与 interface.shortDescription 同时存在且不一致；路由按 shortDescription，建议只保留一处";
    report({ code: "duplicate-description", severity: "warning", field: "description", message });
  }
  return { manifest, issues };
}

/**
 * Undefined means that the card is refused, and the fault has been reported by then. With 1 as the
 * current version, an absent value is read as 1 with a warning, 0 is a fault, and 2 is refused as
 * too new.
 */
function readSchemaVersion(value: unknown, report: (issue: SkillManifestIssue) => void): number | undefined {
  const field = "schemaVersion";
  const current = SKILL_MANIFEST_SCHEMA_VERSION;
  if (value === undefined) {
    const message = `缺少 schemaVersion，按 ${current} 处理`;
    report({ code: "missing-schema-version", severity: "warning", field, message });
    return current;
  }
  if (typeof value !== "number" || !Number.isInteger(value) || value < 1) {
    report(fault(field, "schemaVersion 应为正整数"));
    return undefined;
  }
  if (value > current) {
    const message = `schemaVersion ${value} 高于当前支持的 ${current}，已忽略清单`;
    report({ code: "unsupported-schema-version", severity: "error", field, message });
    return undefined;
  }
  return value;
}

/**
 * Patterns must not have the `g` flag: `test` would then remember its position from one card to
 * the next and could turn down a good value.
 */
function mustMatch(pattern: RegExp, message: string) {
  return (value: string) => (pattern.test(value) ? undefined : message);
}

/**
 * Puts all unknown items into one message: with only `web` known, `["web", "x", "y"]` ends in
 * "x、y".
 */
function onlyOf(known: ReadonlySet<string>, title: string) {
  return (items: readonly string[]) => {
    const unknown = items.filter((item) => !known.has(item));
    return unknown.length > 0 ? `${title}: ${unknown.join("、")}` : undefined;
  };
}

/**
 * Needs all three numbers, without leading zeros: `1.2.3-beta.1` matches, `1.2` and `01.2.3` do
 * not. The anchors make the whole text count.
 */
function semanticVersion(): RegExp {
  const number = "(0|[1-9]\\d*)";
  const labels = "[0-9a-z-]+(\\.[0-9a-z-]+)*";
  return new RegExp(`^${number}\\.${number}\\.${number}(-${labels})?(\\+${labels})?$`, "i");
}

/**
 * Takes off one leading `./` and has each step judged by itself: `./assets/icon.svg` is checked as
 * `assets` and `icon.svg`, and `../icon.png` fails at its first step. What the check throws
 * becomes false here, which keeps the validator from throwing.
 */
function staysInside(path: string): boolean {
  try {
    for (const step of path.replace(/^\.\//, "").split("/")) assertSafePathSegment(step, "icon");
    return true;
  } catch {
    return false;
  }
}
