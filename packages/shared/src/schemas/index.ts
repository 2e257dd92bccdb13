import * as z from "zod";

/** Pages and phones take fields from records, where what is absent is null. */
export const optional = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? undefined);
