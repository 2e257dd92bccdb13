/*
 * Chooses between values, joins truths and tests what kind of value stands somewhere. Arguments
 * are worked out when they are asked for, and the choosing functions build on that: the branch not
 * taken is normally never touched, so its errors do not show. Where errors themselves are the
 * question, `catching` turns a thrown one into a value that can be looked at.
 */
import { catching, forEach, isRows, type Argument, type Result } from "../lists";
import { compare, fault, Fault, isTrue, numberOf, type Value } from "../values";
import { allOf, need, ofValues, type Works } from "./given";

/** Of what is chosen between, only the chosen one is worked out; with a list of choices each item has its own. */
function choose(by: Argument, others: readonly Argument[], place: (value: Value) => number): Result {
  const choice = by.each();
  if (!isRows(choice)) {
    // A place below 0 means that nothing was given for this case, and the answer is FALSE.
    const at = place(choice);
    return at < 0 ? false : (others[at]?.result() ?? null);
  }
  // With a list of choices any branch may be needed, so all of them are worked out here.
  const lists = others.map((one) => one.rows());
  return forEach([choice, ...lists], ([value = null, ...values]) => {
    const at = place(value);
    return at < 0 ? false : values[at]!;
  });
}

const insteadOf =
  (isMeant: (code: string) => boolean) =>
  (given: readonly Argument[]): Result => {
    // The argument is worked out inside `catching`, or its error would leave this function before
    // it could be replaced.
    const first = catching(() => need(given, 0).each());
    if (!isRows(first)) {
      // The replacement is asked for only when an error is really to be replaced. IFNA lets other
      // errors through.
      return first instanceof Fault && isMeant(first.message) ? (given[1]?.result() ?? "") : first;
    }
    return forEach([first, given[1]?.each() ?? ""], ([value = null, other = null]) =>
      value instanceof Fault && isMeant(value.message) ? other : value,
    );
  };

/** Texts in ranges do not count, and where nothing counts there is no answer. */
function truths(given: readonly Argument[]): boolean[] {
  const all = given.flatMap((one) =>
    one
      .rows()
      .flat()
      .filter((value) => value !== null && (one.isDirect() || typeof value !== "string"))
      .map(isTrue),
  );
  if (all.length === 0) throw fault("#VALUE!");
  return all;
}

const isCode = (test: (code: string) => boolean) => (value: Value) => value instanceof Fault && test(value.message);

export const logic: Works = {
  IF(given) {
    const [condition, yes, no] = given;
    if (!condition || !yes) throw fault("#VALUE!");
    // -1 stands for a missing third argument, so IF(FALSE, 1) gives FALSE.
    return choose(condition, no ? [yes, no] : [yes], (value) => (isTrue(value) ? 0 : no ? 1 : -1));
  },
  IFS(given) {
    for (let index = 0; index + 1 < given.length; index += 2) {
      // Conditions are asked in turn, and those after the first true one are never worked out.
      if (isTrue(given[index]!.value())) return given[index + 1]!.result();
    }
    throw fault("#N/A");
  },
  SWITCH([first, ...cases]) {
    const value = first!.value();
    for (let index = 0; index + 1 < cases.length; index += 2) {
      if (compare(value, cases[index]!.value()) === 0) return cases[index + 1]!.result();
    }
    // After the first value, cases come in pairs; an odd one left over at the end is the answer
    // for everything else.
    if (cases.length % 2 === 0) throw fault("#N/A");
    return cases.at(-1)!.result();
  },
  CHOOSE: ([first, ...others]) =>
    choose(first!, others, (value) => {
      // Choices count from 1 and fractions are cut off, so 2.9 takes the second.
      const place = Math.trunc(numberOf(value)) - 1;
      if (!others[place]) throw fault("#VALUE!");
      return place;
    }),
  IFERROR: insteadOf(() => true),
  IFNA: insteadOf((code) => code === "#N/A"),
  // `truths` reads every argument first, so AND and OR do not stop at the first one that decides.
  AND: (given) => truths(given).every(Boolean),
  OR: (given) => truths(given).some(Boolean),
  XOR: (given) => truths(given).filter(Boolean).length % 2 === 1,
  TRUE: () => true,
  FALSE: () => false,
  NA: () => fault("#N/A"),
  NOT: ofValues((value = null) => !isTrue(value)),
  ...allOf(
    (test: (value: Value) => boolean) => (given) => {
      const value = catching(() => need(given, 0).each());
      return isRows(value) ? value.map((row) => row.map(test)) : test(value);
    },
    {
      ISBLANK: (value) => value === null,
      ISNUMBER: (value) => typeof value === "number",
      ISTEXT: (value) => typeof value === "string",
      ISNONTEXT: (value) => typeof value !== "string",
      ISLOGICAL: (value) => typeof value === "boolean",
      ISERROR: isCode(() => true),
      ISERR: isCode((code) => code !== "#N/A"),
      ISNA: isCode((code) => code === "#N/A"),
      ISEVEN: (value) => Math.trunc(numberOf(value)) % 2 === 0,
      // Compared with 0 and not with 1, because -3 % 2 is -1.
      ISODD: (value) => Math.trunc(numberOf(value)) % 2 !== 0,
    },
  ),
};
