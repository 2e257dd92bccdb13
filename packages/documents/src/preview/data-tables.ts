/** Tables of data programs: their first rows, under the names of their columns. */
import { collectSheet, limits, sheetsMarkup } from "./sheets-markup";

export async function parquetMarkup(bytes: Buffer, title: string): Promise<string> {
  const [{ parquetMetadata, parquetReadObjects }, { compressors }] = await Promise.all([
    import("hyparquet"),
    import("hyparquet-compressors"),
  ]);
  // A Buffer may be a window onto a larger shared ArrayBuffer; the copy has one of its own that
  // holds the file and nothing else.
  const file = Uint8Array.from(bytes).buffer;
  const metadata = parquetMetadata(file);
  // Only the first rows are decoded; how many there are in all comes from the metadata, as a
  // bigint.
  const rows = await parquetReadObjects({ file, metadata, compressors, rowEnd: limits.rows });
  return tableMarkup(title, rows, Number(metadata.num_rows));
}

export async function avroMarkup(bytes: Buffer, title: string): Promise<string> {
  const { default: avro } = await import("avsc");
  const rows: Record<string, unknown>[] = [];
  const decoder = new avro.streams.BlockDecoder();
  decoder.end(bytes);
  // The count is known only once the stream has ended, so each row is read and kept.
  for await (const row of decoder) rows.push(row as Record<string, unknown>);
  return tableMarkup(title, rows, rows.length);
}

function tableMarkup(title: string, rows: readonly Record<string, unknown>[], count: number): string {
  const { sheet, addRow } = collectSheet(`共 ${count} 行`);
  // Rows may differ in their keys: { a: 1 } and { b: 2, a: 3 } give the columns a and b, in the
  // order of their first appearance.
  const columns = [...new Set(rows.slice(0, limits.rows).flatMap(Object.keys))];
  addRow(columns);
  for (const row of rows) addRow(columns.map((column) => shown(row[column])));
  return sheetsMarkup(title, [sheet], 1);
}

/**
 * JSON.stringify throws on a bigint, so those inside objects become strings first. Missing values
 * leave their cell empty.
 */
function shown(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (value instanceof Date) return value.toISOString();
  if (value instanceof Uint8Array) return `${value.length} 字节`;
  return typeof value === "object"
    ? JSON.stringify(value, (_, inner: unknown) => (typeof inner === "bigint" ? String(inner) : inner))
    : String(value as string | number | bigint | boolean);
}
