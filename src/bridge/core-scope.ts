import { coreFamilies, type CoreService } from "@riziro/shared/core";
import { coreScopeKey, type CoreResourceScope, type CoreTargetSnapshot } from "@riziro/shared/core-target";
import { codedError } from "@riziro/shared/failures";

type Call = (name: string, args: readonly unknown[]) => Promise<unknown>;

/** Which Core this page works against, and the calls that are bound to it. */
interface CoreScope {
  /** Where the host stands. Who has asked, as every page does first, spares the calls that follow the question. */
  askTarget(): Promise<CoreTargetSnapshot | null>;
  /** The host has switched, or tells again where it stands. */
  targetChanged(snapshot: CoreTargetSnapshot): void;
  /** Sends a request for one Core only; without an expected one, for the Core that is current now. */
  call(request: ScopedRequest, args: readonly unknown[], expected?: CoreResourceScope | null): Promise<unknown>;
}

interface ScopedRequest {
  readonly name: string;
  readonly core: CoreService;
}

export function createCoreScope(call: Call): CoreScope {
  let target: CoreResourceScope | null = null;
  let version = 0;
  let firstSnapshot: Promise<CoreTargetSnapshot | null> | null = null;

  const isCurrent = (scope: CoreResourceScope) =>
    target?.targetId === scope.targetId && target.generation === scope.generation;

  async function askTarget(): Promise<CoreTargetSnapshot | null> {
    const versionBefore = version;
    const snapshot = (await call("core-target:list", [])) as CoreTargetSnapshot | null;
    // A change that is pushed meanwhile is newer.
    if (snapshot && !target && version === versionBefore) target = scopeOf(snapshot);
    return snapshot;
  }

  /** Asks once for all calls that begin before the target is known. */
  const learnTarget = () => (firstSnapshot ??= askTarget().finally(() => (firstSnapshot = null)));

  return {
    askTarget,

    targetChanged(snapshot) {
      const next = scopeOf(snapshot);
      if (isCurrent(next)) return;
      version += 1;
      target = next;
    },

    async call({ name, core }, args, expected) {
      const { refusalPrefix, isHeardLate } = coreFamilies[core.family];
      const refusal = () =>
        codedError(
          "WINDOW_HAS_TURNED",
          refusalPrefix ? `${refusalPrefix}Core 已切换，未派发请求` : "Core 已切换，请重新操作",
        );

      if (!target) {
        const snapshot = await learnTarget();
        if (!snapshot || !isCurrent(scopeOf(snapshot))) throw refusal();
      }
      const scope = expected ?? target;
      if (!scope || !isCurrent(scope)) throw refusal();

      const present = args.slice(0, args.findLastIndex((argument) => argument !== undefined) + 1);
      const answer = await call(name, [...present, { [coreScopeKey]: scope }]);
      if (!isHeardLate && !isCurrent(scope)) throw new Error("Core 已切换，忽略旧资源响应");
      return answer;
    },
  };
}

const scopeOf = ({ currentId, generation }: CoreTargetSnapshot): CoreResourceScope => ({
  targetId: currentId,
  generation,
});
