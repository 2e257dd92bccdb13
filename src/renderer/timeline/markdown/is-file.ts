import { createContext } from "react";

/** True around the text of a file. Its comments, and lines that only say where links lead, are for who writes it. */
export const IsFileContext = createContext(false);
