import { conditional } from "./conditional";
import { dates } from "./dates";
import type { Works } from "./given";
import { logic } from "./logic";
import { lookup } from "./lookup";
import { money } from "./money";
import { numbers } from "./numbers";
import { texts } from "./texts";

/** Those whose answers are the ones of spreadsheets. */
export const functions: Works = { ...logic, ...numbers, ...conditional, ...lookup, ...texts, ...dates, ...money };
