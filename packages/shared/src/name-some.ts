const MOST_NAMED = 5;

/** "周报、日程、预算、合同、发票等 8 项": the first stand for all. */
export const nameSome = (names: readonly string[], unit = "项"): string =>
  names.slice(0, MOST_NAMED).join("、") + (names.length > MOST_NAMED ? `等 ${names.length} ${unit}` : "");
