import { readFileSync } from "node:fs";
import { join } from "node:path";
import { messagingPlatformIds, type MessagingPlatform } from "@riziro/shared/bots";
import * as z from "zod";

const address = z.string().default("");

export const addressesSchema = z.object({
  /** The "commercial" one has its releases from the makers' service, the other from the public repository. */
  edition: z.enum(["oss", "commercial"]).default("oss"),
  updateFeeds: z
    .object({ domestic: address, "domestic-fallback": address, public: address })
    .default({ domestic: "", "domestic-fallback": "", public: "" }),
  repository: z.object({ api: address, owner: address, name: address }).default({ api: "", owner: "", name: "" }),
  /** The official releases of the program that tunnels to a person's own server. */
  tunnelReleases: z.object({ list: address, downloads: address }).default({ list: "", downloads: "" }),
  /** Lists official installers of programs that agents need, each with its checksum. */
  installers: address,
  /** The phone's program, as a package for Android. */
  phonePackage: address,
  /** Where a person finds the newest release. */
  releasePage: address,
  releaseService: address,
  /** Of the team account. It also takes the words of the people who use Riziro. */
  service: address,
  /** Through which phones reach a desktop from anywhere; begins with `wss:`. */
  relay: address,
  website: address,
  /** Addresses for the messengers, where these are not the platforms' own. */
  messengers: z
    .object(
      Object.fromEntries(messagingPlatformIds.map((id) => [id, address])) as Record<MessagingPlatform, typeof address>,
    )
    .prefault({}),
  /** What turns speech into text, when it is another than the usual one. */
  speech: address,
});

/** Where the makers can be reached. A build has them from `shipped/addresses.json`; an empty one is not asked. */
type Addresses = z.infer<typeof addressesSchema>;

/** `RIZIRO_ADDRESSES` names another file, for whoever has servers of their own. */
export function readAddresses(builtDirectory: string, environment: NodeJS.ProcessEnv): Addresses {
  const file = environment.RIZIRO_ADDRESSES || join(builtDirectory, "addresses.json");
  try {
    return addressesSchema.parse(JSON.parse(readFileSync(file, "utf8")));
  } catch (error) {
    console.error(`[配置] 无法读取服务地址 ${file}:`, error);
    return addressesSchema.parse({});
  }
}
