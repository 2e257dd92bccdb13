import { atom } from "jotai";
import { channelsAtom } from "../../lib/channels/channel-list";

/** What people call a model, by its id. */
export const modelNamesAtom = atom((get): ReadonlyMap<string, string> => {
  const models = (get(channelsAtom) ?? []).flatMap((channel) => channel.models);
  return new Map(models.map(({ id, name }) => [id, name || id]));
});
