/** Loans, savings and what things lose in value. */
import * as library from "@formulajs/formulajs";
import { numberOf } from "../values";
import { allOf, asRange, answered, numbersIn, ofValues, type Work, type Works } from "./given";

/**
 * `numberOf` turns every argument into a number before the library is called, and `answered` takes
 * whatever the library returns.
 */
const ofAmounts = (work: (...amounts: number[]) => unknown): Work =>
  ofValues((...values) => answered(work(...values.map(numberOf))));

/** Payments one after the other, and numbers before or behind them. */
const ofPayments = (work: (payments: number[], ...others: number[][]) => unknown): Work => {
  // Each argument becomes a list of its own, so a single rate or guess arrives as a list of one
  // and is unpacked by the callers below. Their `[guess] = []` keeps that from failing when the
  // argument is left out.
  return (given) => answered(work(...(given.map((one) => numbersIn([asRange(one)])) as [number[], ...number[][]])));
};

export const money: Works = {
  ...allOf(ofAmounts, {
    PMT: library.PMT,
    IPMT: library.IPMT,
    PPMT: library.PPMT,
    PV: library.PV,
    FV: library.FV,
    NPER: library.NPER,
    RATE: library.RATE,
    CUMIPMT: library.CUMIPMT,
    CUMPRINC: library.CUMPRINC,
    EFFECT: library.EFFECT,
    NOMINAL: library.NOMINAL,
    SLN: library.SLN,
    SYD: library.SYD,
    DB: library.DB,
    DDB: library.DDB,
  }),
  IRR: ofPayments((payments, [guess] = []) => library.IRR(payments, guess)),
  XIRR: ofPayments((payments, days, [guess] = []) => library.XIRR(payments, days, guess)),
  XNPV: ofPayments(([rate], payments, days) => library.XNPV(rate, payments, days)),
  MIRR: ofPayments((payments, [rate], [other]) => library.MIRR(payments, rate, other)),
  // The remaining arguments are joined into one list in the order given, because a payment's
  // position decides how often it is discounted.
  NPV: ([rate, ...payments]) => answered(library.NPV(numberOf(rate!.value()), ...numbersIn(payments))),
};
