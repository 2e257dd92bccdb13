/*
 * Checks an unknown value against a schema, fills in defaults for missing fields and throws one
 * fixed message when the shape does not fit.
 */
import type { StorageCleanupOptions } from "@riziro/shared/messages";
import * as z from "zod";

const cleanupOptions = z.object({
  categories: z.array(z.string()).max(100),
  orphansOnly: z.boolean().default(false),
  includeArchivedSessions: z.boolean().default(false),
  archivedBeforeDays: z.number().default(0),
});

export function readCleanupOptions(value: unknown): Required<StorageCleanupOptions> {
  const { success, data } = cleanupOptions.safeParse(value);
  if (!success) throw new Error("清理选项无效");
  return data;
}
