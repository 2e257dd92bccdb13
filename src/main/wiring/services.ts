import { join } from "node:path";
import { createDocumentReader } from "@riziro/core/documents";
import { rootPlaces } from "@riziro/session-store/root";
import { version } from "../../../package.json";
import { createAttachments } from "../attachments";
import { withoutChannelKeys } from "../backup/secrets";
import { createChannels } from "../channels";
import type { Base } from "./base";

interface SessionFolders {
  realPathInReach(sessionId: string, path: string): string | undefined;
}

/** What Chat and agents both use: models, the network, attached files. */
export function wireServices(base: Base) {
  const { layout, secrets, desktop, catalogChanged, builtDirectory } = base;
  const channels = createChannels({
    paths: layout,
    secrets,
    productVersion: version,
    openAddress: (address) => base.desktop.system.openExternal(address),
    channelsChanged: () => catalogChanged("channels"),
  });
  channels.registerHandlers(desktop.messages);
  base.carried.documents.push({
    place: rootPlaces.channelsPath,
    packedAs: "config/channels.json",
    withoutKeys: withoutChannelKeys,
    join(packed) {
      const isNew = channels.store.join(packed);
      if (isNew) catalogChanged("channels");
      return isNew;
    },
  });
  const { models } = channels;
  const documents = createDocumentReader({ program: join(builtDirectory, "document-reader.js") });
  let sessions: SessionFolders | undefined;
  const attachments = createAttachments({
    layout,
    documents,
    sessionFileAt: (id, path) => sessions?.realPathInReach(id, path),
  });
  return {
    channels,
    models,
    documents,
    attachments,
    /** Sessions keep attachments, which may lie in the folders of sessions. */
    connectSessions: (given: SessionFolders) => void (sessions = given),
  };
}
