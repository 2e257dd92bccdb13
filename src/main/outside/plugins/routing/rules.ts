import type { ModelRoutingRule } from "@riziro/shared/plugins";
import * as z from "zod";
import { isContributionId } from "../packages";

const time = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/);

export const rulesSchema: z.ZodType<ModelRoutingRule[]> = z
  .array(
    z.object({
      id: z.string().refine(isContributionId),
      title: z.string().trim().min(1).max(80),
      channelId: z.string().min(1).max(200),
      modelId: z.string().min(1).max(200),
      start: time,
      end: time,
      days: z.array(z.int().min(0).max(6)).min(1).max(7).optional(),
    }),
  )
  .max(50)
  .refine((rules) => new Set(rules.map(({ id }) => id)).size === rules.length, "路由规则 id 不能重复");
