import { useStore } from "jotai";
import { useEffect } from "react";
import { followChannels } from "./follow-channels";

/** Shows nothing; while it is there the page knows the channels. */
export function ChannelCatalog() {
  const store = useStore();
  useEffect(() => followChannels(store), [store]);
  return null;
}
