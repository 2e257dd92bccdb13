import { createContext } from "react";

/** Who reads sees diagrams and formulas; who writes sees their source. */
export const IsEditingContext = createContext(false);
