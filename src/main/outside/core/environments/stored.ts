/** The environments of the person, in one file. */
import { DocumentRefusal, createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { ExecutionEnvironment } from "@riziro/shared/messages";
import { isEnvironment } from "./rules";

export interface StoredEnvironments {
  version: 1;
  environments: ExecutionEnvironment[];
  /** What this version does not understand. It stays as it is. */
  others: unknown[];
  currentId?: string;
  /** The list has been set up once: an empty one is what the person wants. */
  initialized?: true;
}

export const openStoredEnvironments = (path: string) =>
  createJsonDocument<StoredEnvironments>({
    path,
    parse(stored) {
      if (!isRecord(stored) || stored.version !== 1 || !Array.isArray(stored.environments)) {
        throw new DocumentRefusal(`环境配置格式或版本不支持: ${path}`);
      }
      const { environments, ...rest } = stored;
      const others = environments.filter((each) => !isEnvironment(each));
      return { ...rest, environments: environments.filter(isEnvironment), others } as StoredEnvironments;
    },
    initial: () => ({ version: 1, environments: [], others: [] }),
    encode: ({ environments, others, ...rest }) =>
      JSON.stringify({ ...rest, environments: [...environments, ...others] }, null, 2),
    refusesDamaged: "环境配置损坏，已阻止覆盖",
  });

/** One for each Core that the person has already. */
export function seedEnvironments({ targets, currentId }: CoreTargetSnapshot, now = Date.now()): StoredEnvironments {
  const environments = targets.map(({ id, name, kind }): ExecutionEnvironment => {
    const isLocal = kind === "local";
    return {
      id: `env-${crypto.randomUUID()}`,
      name: isLocal ? "这台电脑" : name,
      kind: isLocal ? "local" : "paired",
      targetId: id,
      folders: [],
      envVars: {},
      lifecycle: isLocal ? "app" : "detached",
      createdAt: now,
      updatedAt: now,
    };
  });
  const current = environments.find(({ targetId }) => targetId === currentId) ?? environments[0]!;
  return { version: 1, environments, others: [], currentId: current.id, initialized: true };
}
