/*
 * Defines what a stored visualization record must look like and how its revision is named.
 * `parseVisualizationRecord` takes an unknown value and builds a new record field by field,
 * through the small checkers that are also exported for input from agents. Since the revision is a
 * hash over JSON text, the order of the keys counts, and a parsed record has them in one fixed
 * order. Each check refuses by throwing, so a caller gets a whole record or none.
 */
import { createHash } from "node:crypto";
import { isRecord, withoutAbsent } from "@riziro/shared";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import type { VisualizationRecord } from "@riziro/shared/messages";
import { validateChartSpec } from "../checks/chart";
import { assertFields, optionalText, refuse, requiredText } from "../checks/fields";
import { validateVisualizationObjects } from "../checks/objects";
import { VISUALIZATION_ID } from "./files";

const { maxTitleChars, maxSummaryChars } = VISUALIZATION_LIMITS;
export const MOST_SOURCE_TEXT = 10_000;

const FIELDS = [
  "schemaVersion",
  "id",
  "sessionId",
  "toolCallId",
  "sourceMessageId",
  "sourceText",
  "title",
  "kind",
  "format",
  "chart",
  "revision",
  "recordVersion",
  "summary",
  "objects",
  "createdAt",
  "updatedAt",
];
const kinds = ["structure", "comparison", "data", "explanation"] as const;
const formats = ["html", "fragment", "chart"] as const;

/** Names a revision by all that it holds, so that nobody can change one unnoticed. */
export const computeVisualizationRevision = (html: string, record: Omit<VisualizationRecord, "revision">): string =>
  createHash("sha256")
    .update(JSON.stringify([html, { ...record, revision: undefined }]))
    .digest("hex");

/**
 * The pattern is tested before an id serves as the name of a folder; "../s2", for one, is refused.
 */
export function checkedId(id: unknown): string {
  return typeof id === "string" && VISUALIZATION_ID.test(id) ? id : refuse("可视化 id 无效");
}

/**
 * The form is that of a SHA-256 digest in hex: exactly 64 digits, with letters in lower case only.
 */
export function checkedRevision(revision: unknown): string {
  return typeof revision === "string" && /^[\da-f]{64}$/.test(revision) ? revision : refuse("可视化 revision 无效");
}

export function checkedKind(kind: unknown): VisualizationRecord["kind"] {
  return kinds.find((known) => known === kind) ?? refuse("可视化类型无效");
}

export const titleOf = (value: unknown) => requiredText(value, maxTitleChars, "标题");
export const summaryOf = (value: unknown) => requiredText(value, maxSummaryChars, "摘要");

export function parseVisualizationRecord(value: unknown): VisualizationRecord {
  const damaged = () => refuse("可视化记录损坏");
  if (!isRecord(value)) return damaged();
  assertFields(value, FIELDS, "记录");
  if (value.schemaVersion !== 1) refuse("可视化记录版本无效");
  // Accepts whole numbers that a double holds exactly, from `least` upwards. With a `createdAt` of
  // 10, an `updatedAt` of 10 passes and one of 9 counts as damage.
  const countOf = (count: unknown, least: number) =>
    Number.isSafeInteger(count) && (count as number) >= least ? (count as number) : damaged();
  const id = checkedId(value.id);
  const revision = checkedRevision(value.revision);
  const recordVersion = countOf(value.recordVersion, 1);
  const createdAt = countOf(value.createdAt, 0);
  const updatedAt = countOf(value.updatedAt, createdAt);
  if (!Array.isArray(value.objects)) damaged();
  // An absent format and an unknown one both leave `format` undefined, so the next line goes back
  // to the raw value to tell them apart.
  const format = formats.find((known) => known === value.format);
  const isFormatKnown = value.format === undefined || format !== undefined;
  // A chart has to be there exactly when the format is "chart": a page with a chart is refused,
  // and so is a chart format without one.
  if (!isFormatKnown || (format === "chart") !== (value.chart !== undefined)) refuse("可视化格式与图表规格不匹配");
  // The order of these keys goes into the revision hash, so moving one would give the same content
  // another name. `satisfies` makes the compiler ask for every key of the record, the optional
  // ones included.
  return withoutAbsent({
    schemaVersion: 1,
    id,
    sessionId: requiredText(value.sessionId, 256, "sessionId"),
    toolCallId: requiredText(value.toolCallId, 256, "toolCallId"),
    sourceMessageId: optionalText(value.sourceMessageId, 256, "sourceMessageId"),
    sourceText: optionalText(value.sourceText, MOST_SOURCE_TEXT, "来源文本"),
    title: titleOf(value.title),
    kind: checkedKind(value.kind),
    format,
    chart: value.chart === undefined ? undefined : validateChartSpec(value.chart),
    revision,
    recordVersion,
    summary: summaryOf(value.summary),
    objects: validateVisualizationObjects(value.objects),
    createdAt,
    updatedAt,
  } satisfies Record<keyof VisualizationRecord, unknown>) as VisualizationRecord;
}
