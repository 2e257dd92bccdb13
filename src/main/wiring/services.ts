import { join } from "node:path";
import { createDocumentReader } from "@riziro/core/documents";
import { version } from "../../../package.json";
import { createAttachments, type AttachmentsPorts } from "../attachments";
import { createChannels } from "../channels";
import type { Base } from "./base";

export type Services = ReturnType<typeof wireServices>;

/** What Chat and agents both use: models, the network, attached files. */
export function wireServices(base: Base, sessionFileAt: AttachmentsPorts["sessionFileAt"]) {
  const { layout, secrets, catalogChanged, builtDirectory, desktop } = base;
  const channels = createChannels({
    paths: layout,
    secrets,
    productVersion: version,
    openAddress: (address) => base.desktop.system.openExternal(address),
    channelsChanged: () => catalogChanged("channels"),
  });
  channels.registerHandlers(desktop.messages);
  const { models } = channels;
  const documents = createDocumentReader({ program: join(builtDirectory, "document-reader.js") });
  return { channels, models, documents, attachments: createAttachments({ layout, documents, sessionFileAt }) };
}
