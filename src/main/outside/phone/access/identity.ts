/** As which desktop phones know this one, and which phones it knows. Of a phone's credential only the hash is kept. */
import { randomBytes, randomUUID } from "node:crypto";
import { hostname } from "node:os";
import { hashOfSecret, hasHash } from "@riziro/desktop/network";
import { createJsonDocument } from "@riziro/storage/files";
import { foreignName, isRecord } from "@riziro/shared";
import type { PublicEndpoint, RemoteBinding } from "@riziro/shared/messages";
import type { PairedPhone } from "@riziro/shared/phone";
import * as z from "zod";

const INVALID = "设备身份文件无效";
const DEFAULT_PHONE_NAME = "Kelvo";

const storedBinding = z.object({
  id: z.string(),
  name: z.string(),
  createdAt: z.number(),
  credentialHash: z.string().regex(/^[\da-f]{64}$/),
});

const storedIdentity = z.looseObject({
  deviceId: z.string().min(1),
  deviceName: z.string().default(""),
  /** Those of earlier versions cannot be checked. They stay in the file, and such a phone has to be paired again. */
  bindings: z.array(z.unknown()),
  /** The address at which the person's router leads here. */
  publicEndpoint: z.object({ host: z.string(), port: z.number() }).optional().catch(undefined),
});
type StoredIdentity = z.infer<typeof storedIdentity>;

const phonesIn = ({ bindings }: StoredIdentity) => bindings.flatMap((one) => storedBinding.safeParse(one).data ?? []);

export type Identity = ReturnType<typeof openIdentity>;

export function openIdentity(path: string) {
  const document = createJsonDocument<StoredIdentity | undefined>({
    path,
    parse: (stored) => storedIdentity.parse(stored),
    initial: () => undefined,
  });
  let known: StoredIdentity | undefined;

  function read(): StoredIdentity {
    if (known) return known;
    const { state, value } = document.read();
    // With a new id every phone would take this desktop for another one.
    if (state === "damaged") throw new Error(INVALID);
    return value ? (known = value) : store({ deviceId: randomUUID(), deviceName: hostname(), bindings: [] });
  }
  function store(changed: StoredIdentity): StoredIdentity {
    // A phone that was sent away must not come back from the file's backup.
    document.write(changed, { dropsSecret: true });
    return (known = changed);
  }

  return {
    device: () => ({ deviceId: read().deviceId, deviceName: read().deviceName }),

    /** Undefined too when the file cannot be read: then there is nothing that phones could know this desktop by. */
    publicEndpoint(): PublicEndpoint | undefined {
      try {
        return read().publicEndpoint;
      } catch {
        return undefined;
      }
    },
    setPublicEndpoint(publicEndpoint: PublicEndpoint | undefined): void {
      const { publicEndpoint: _, ...others } = read();
      store({ ...others, ...(publicEndpoint && { publicEndpoint }) });
    },

    phones: (): RemoteBinding[] => phonesIn(read()).map(({ id, name, createdAt }) => ({ id, name, createdAt })),
    /** Gives what the phone proves itself with from now on. Nobody can read it again. */
    addPhone(given: unknown): PairedPhone {
      const credential = randomBytes(32).toString("base64url");
      const bindingId = randomUUID();
      const binding = {
        id: bindingId,
        name: foreignName(given) || DEFAULT_PHONE_NAME,
        createdAt: Date.now(),
        credentialHash: hashOfSecret(credential),
      };
      store({ ...read(), bindings: [...read().bindings, binding] });
      return { bindingId, credential };
    },
    phoneWith: (credential: string): string | undefined =>
      phonesIn(read()).find(({ credentialHash }) => hasHash(credential, credentialHash))?.id,
    removePhone(id: unknown): void {
      const bindings = read().bindings.filter((one) => !isRecord(one) || one.id !== id);
      store({ ...read(), bindings });
    },
  };
}
