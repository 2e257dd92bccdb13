import { remembered } from "../../lib/remembered";

/** Whoever puts it away beside one document wants it nowhere. */
export const documentTocOpenAtom = remembered("riziro-document-toc", true);
