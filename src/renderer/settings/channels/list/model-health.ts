import { isRecord } from "@riziro/shared";

/** How the account's models have answered lately, as its service reports it. */
interface HealthSample {
  status: string;
  createdAt: number;
  durationMs: number;
}

export interface ModelHealth {
  modelId: string;
  /** Of a hundred requests; null when nothing is known. */
  availability: number | null;
  sampleCount: number;
  samples: readonly HealthSample[];
}

export const HEALTH_SLOTS = 32;

/** By the channel's id. What cannot be read is as good as unknown. */
export function readHealth(answer: readonly unknown[]): ReadonlyMap<string, readonly ModelHealth[]> {
  const channels = answer.filter(isRecord).map(({ channelId, models }) => {
    const read = (Array.isArray(models) ? models : []).filter(isRecord).map((model): ModelHealth => {
      const { modelId, availability, sampleCount, samples } = model;
      return {
        modelId: String(modelId),
        availability: typeof availability === "number" ? availability : null,
        sampleCount: typeof sampleCount === "number" ? sampleCount : 0,
        samples: (Array.isArray(samples) ? samples : []).filter(isRecord).map(({ status, createdAt, durationMs }) => ({
          status: String(status),
          createdAt: Number(createdAt) || 0,
          durationMs: Number(durationMs) || 0,
        })),
      };
    });
    return [String(channelId), read] as const;
  });
  return new Map(channels);
}

/** One model that several channels offer: the newest of all its samples, oldest first. */
export function mergeHealth(records: readonly ModelHealth[]): ModelHealth | undefined {
  const newest = records.flatMap(({ samples }) => samples).sort((a, b) => b.createdAt - a.createdAt);
  const samples = newest.slice(0, HEALTH_SLOTS).reverse();
  if (samples.length === 0) return undefined;
  const answered = samples.filter(({ status }) => status !== "failure").length;
  return {
    modelId: records[0]!.modelId,
    availability: Math.round((100 * answered) / samples.length),
    sampleCount: samples.length,
    samples,
  };
}
