import type { RootPlace } from "@riziro/session-store/root";

/** Where the files of a place in the root lie in a package. */
export const packedNameOf = ({ path }: RootPlace): string => `personal/config/${path}`;
