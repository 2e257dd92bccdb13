import { remembered } from "../../lib/remembered";

/** Whoever puts the outline away beside one document wants it nowhere. */
export const documentTocOpenAtom = remembered("riziro-document-toc", true);
