/** The programs that the person has let in. Of each token only the hash is kept. */
import { randomBytes, randomUUID } from "node:crypto";
import { hashOfSecret } from "@riziro/desktop/network";
import { createJsonDocument } from "@riziro/storage/files";
import type { TaskClient } from "@riziro/shared/messages";
import { toSlugKey } from "@riziro/shared/paths";
import * as z from "zod";
import { CLIENT_CAPABILITIES, WRITING, type Caller } from "./protocol/capabilities";

const storedSchema = z.array(
  z.object({
    /** Tells it from others that have had the name. Early versions gave none. */
    id: z.string().default(""),
    name: z.string(),
    tokenHash: z.string(),
    grants: z.array(z.string()),
    pairedAt: z.number(),
  }),
);

const MOST_NAME_CHARACTERS = 40;

/** `ownId` is what Riziro itself is called among the programs. */
export function openPairings(path: string, ownId: string) {
  const document = createJsonDocument({ path, parse: storedSchema.parse, initial: () => [] });
  let known: z.infer<typeof storedSchema> | undefined;
  const pairings = () => (known ??= document.read().value);
  function store(changed: ReturnType<typeof pairings>): void {
    document.write(changed, { dropsSecret: true });
    known = changed;
  }

  return {
    list: (): TaskClient[] =>
      pairings().map(({ name, pairedAt, grants }) => ({ name, pairedAt, mayWrite: grants.includes(WRITING) })),

    /** Undefined for a token that nobody has, or has any more. */
    authenticate(token: string): Caller | undefined {
      const tokenHash = hashOfSecret(token);
      const found = pairings().find((pairing) => pairing.tokenHash === tokenHash);
      return found && { agentId: found.name, pairingId: found.id, trust: "paired-local-agent", grants: found.grants };
    },
    /** Of the program that has this name now. */
    idOf: (name: string) => pairings().find((pairing) => pairing.name === name)?.id,

    /** Gives the token, which nobody can read again. */
    pair(given: unknown): string {
      const name = typeof given === "string" ? given.normalize("NFC").trim() : "";
      if (!name) throw new Error("请填写程序的名称");
      if (name.length > MOST_NAME_CHARACTERS || /\p{C}/u.test(name)) {
        throw new Error(`名称最多 ${MOST_NAME_CHARACTERS} 个字符，且不能包含控制字符`);
      }
      const isTaken = [ownId, ...pairings().map((pairing) => pairing.name)].some(
        (other) => toSlugKey(other) === toSlugKey(name),
      );
      if (isTaken) throw new Error(`名称「${name}」已被使用`);
      const token = `rzt_${randomBytes(24).toString("base64url")}`;
      store([
        ...pairings(),
        {
          id: randomUUID(),
          name,
          tokenHash: hashOfSecret(token),
          grants: [...CLIENT_CAPABILITIES],
          pairedAt: Date.now(),
        },
      ]);
      return token;
    },

    letWrite: (name: unknown, mayWrite: boolean) =>
      store(
        pairings().map((pairing) => {
          if (pairing.name !== name) return pairing;
          const grants = pairing.grants.filter((grant) => grant !== WRITING);
          return { ...pairing, grants: mayWrite ? [...grants, WRITING] : grants };
        }),
      ),

    revoke: (name: unknown) => store(pairings().filter((pairing) => pairing.name !== name)),
  };
}
