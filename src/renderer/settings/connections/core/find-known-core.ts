import type { CoreTarget } from "@riziro/shared";
import { normalizeCoreBaseUrl } from "@riziro/shared/core";

/**
 * The saved Core that has answered at a new address, if there is one. Refuses an address that is saved already: for the same
 * Core there is nothing to add, and another one must not take its place unnoticed.
 */
export function findKnownCore(
  targets: readonly CoreTarget[],
  { baseUrl, coreId }: { baseUrl: string; coreId: string },
): CoreTarget | undefined {
  const cores = targets.flatMap((target) => (target.kind === "remote" ? [target] : []));
  const atAddress = cores.find(({ endpoints, ...core }) =>
    (endpoints.length > 0 ? endpoints : [core]).some((each) => isSameAddress(each.baseUrl, baseUrl)),
  );
  if (!atAddress) return cores.find((core) => core.coreId === coreId);
  throw new Error(
    atAddress.coreId === coreId
      ? "这个地址已保存。若要更新 Token，请编辑该线路。"
      : "这个地址现在指向不同的 Core，不能替换已保存的内核。请为新的 Core 使用另一个地址，或先移除旧连接再单独添加。",
  );
}

function isSameAddress(saved: string, baseUrl: string): boolean {
  try {
    return normalizeCoreBaseUrl(saved) === baseUrl;
  } catch {
    return false;
  }
}
