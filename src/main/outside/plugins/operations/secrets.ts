/** Which keys of model providers are set. No operation gives one away. */
import type { PluginSecretMetadata } from "@riziro/shared/plugins";
import * as z from "zod";
import type { Grant } from "../grants";
import { change, id } from "./inputs";
import type { OperationFamily } from "./operation";
import type { Person } from "./person";
import { failedBecause, PluginHostError } from "./plugin-host-error";
import { numberOf } from "./workspace";

export interface SecretPorts {
  providerSecrets(): readonly PluginSecretMetadata[];
  /** Leads the person to where they enter it. */
  showWhereToEnter(): void;
  person: Pick<Person, "confirm">;
}

export function secretOperations({
  providerSecrets,
  showWhereToEnter,
  person,
}: SecretPorts): OperationFamily<"secrets.metadata.list" | "secrets.configure.request"> {
  // The revision is a hash of the filtered items, so it depends on the provider that was asked
  // for. A page that listed two providers at once holds another number than the one
  // `secrets.configure.request` compares, which is made for a single provider.
  const listFor = (grant: Grant, providerId?: string) => {
    const items = providerSecrets().filter(
      (secret) =>
        (!providerId || secret.providerId === providerId) && isAllowed(grant, secret.providerId, secret.field),
    );
    return { revision: numberOf(JSON.stringify(items)), items };
  };

  return {
    "secrets.metadata.list": {
      permission: "secrets.readMetadata",
      input: z.object({ providerId: id.optional() }),
      run({ providerId }, { grant }) {
        // An ungranted provider is refused here, where the filter alone would answer with an empty
        // list.
        if (providerId) assertProvider(grant, providerId);
        return listFor(grant, providerId);
      },
    },
    "secrets.configure.request": {
      permission: "secrets.configure",
      asksPerson: true,
      input: z.object({ providerId: id, field: id, ...change }),
      async run({ providerId, field, ...seen }, call) {
        assertProvider(call.grant, providerId);
        if (!isAllowed(call.grant, providerId, field)) throw denied("插件未获准访问该 provider 字段");
        if (listFor(call.grant, providerId).revision !== seen.expectedRevision) {
          throw failedBecause("密钥的状态已有变化，请重新读取");
        }
        const deed = `请你填写模型供应商 ${providerId} 的密钥（${field}）。密钥只在设置里填写，插件看不到`;
        await person.confirm(call, "secrets.configure.request", { ...seen, deed });
        // `confirm` returns at once for a confirmationId that was already allowed and does not
        // look at the signal then, so a cancelled call has to be stopped here.
        call.signal.throwIfAborted();
        showWhereToEnter();
        // Says that the person was led there, not that they entered a key.
        return { requested: true };
      },
    },
  };
}

const denied = (message: string) => new PluginHostError("PLUGIN_PERMISSION_DENIED", message);

/**
 * Looks at the provider alone. A scope that is limited to some fields passes too, so whoever deals
 * with one field has to ask `isAllowed` as well.
 */
function assertProvider({ providerScopes }: Grant, id: string): void {
  if (!providerScopes.some(({ providerId }) => providerId === id)) throw denied("插件未获准访问该 provider");
}

/** Whoever was allowed a provider without any fields may know of them all. */
const isAllowed = ({ providerScopes }: Grant, providerId: string, field: string): boolean =>
  providerScopes.some((scope) => scope.providerId === providerId && (scope.fields?.includes(field) ?? true));
