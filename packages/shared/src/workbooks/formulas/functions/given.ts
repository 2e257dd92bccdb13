/** How functions take what they are given. */
import { forEach, type Argument, type Result, type Surroundings } from "../lists";
import { fault, Fault, numberIn, type Value } from "../values";

export type Work = (given: readonly Argument[], around: Surroundings) => Result;
export type Works = Readonly<Record<string, Work>>;

/** A function of single values, which answers item by item when it is given lists. */
export const ofValues =
  (work: (...values: Value[]) => Value): Work =>
  (given) =>
    forEach(
      given.map((one) => one.each()),
      (values) => work(...values),
    );

/** The functions of one kind: `wrap` makes each of them out of what stands in the table. */
export const allOf = <Part>(wrap: (part: Part) => Work, parts: Readonly<Record<string, Part>>): Works =>
  Object.fromEntries(Object.entries(parts).map(([name, part]) => [name, wrap(part)]));

/** Only what counts in a range counts in this one too. */
export const asRange = (one: Argument | undefined): Argument => {
  if (!one) throw fault("#VALUE!");
  return { ...one, isDirect: () => false };
};

export function need(given: readonly Argument[], place: number): Argument {
  const one = given[place];
  if (!one) throw fault("#VALUE!");
  return one;
}

/** All that stands in the arguments, one after the other. */
export const valuesIn = (given: readonly Argument[]): Value[] => given.flatMap((one) => one.rows().flat());

/** Of texts and truths only those count that are written in the formula itself. */
export function numbersIn(given: readonly Argument[]): number[] {
  return given.flatMap((one) => {
    const rows = one.rows();
    const isAlone = one.isDirect() && rows.length === 1 && rows[0]!.length === 1;
    return rows.flat().flatMap((value) => {
      if (value instanceof Fault) throw value;
      if (typeof value === "number") return [value];
      if (!isAlone || value === null) return isAlone && value === null ? [0] : [];
      const number = typeof value === "boolean" ? Number(value) : numberIn(value);
      if (number === undefined) throw fault("#VALUE!");
      return [number];
    });
  });
}

/** The library answers with an error of its own where there is no result. */
export function answered(result: unknown): Value {
  if (result instanceof Error) throw fault(result.message);
  if (typeof result !== "number" || !Number.isFinite(result)) throw fault("#NUM!");
  return result;
}
