/**
 * Gives agents two tools that reckon with working days, and lets the user edit the lists of days
 * behind them. A day is handled as its midnight in UTC, so adding DAY leads exactly to the next
 * date, without changes of summer time. The lists are read from storage at each call, so an edit
 * counts from the next call on.
 */
const DAY = 24 * 60 * 60 * 1000;
const output = /** @type {HTMLOutputElement} */ (document.querySelector("output"));

/** @param {string} name */
async function daysIn(name) {
  const text = /** @type {string} */ ((await riziro.storage.get(name)) ?? "");
  return new Set(text.split(/\s+/));
}

async function readCalendar() {
  const [holidays, workdays] = await Promise.all([daysIn("holidays"), daysIn("workdays")]);
  /** @param {number} time */
  return (time) => {
    const date = new Date(time);
    const day = date.toISOString().slice(0, 10);
    // A day listed as a workday wins over holidays and weekends. Sunday is 0 and Saturday is 6,
    // and both leave 0 when divided by 6.
    return workdays.has(day) || (!holidays.has(day) && date.getUTCDay() % 6 !== 0);
  };
}

/** Agent 给的参数只检查过类型。抛出的错误会原样告诉它。 @param {unknown} text */
function timeOf(text) {
  // The pattern alone would accept a month 13, but Date.parse gives NaN for it. A date in this
  // form is read as UTC.
  const time = /^\d{4}-\d\d-\d\d$/.test(String(text)) ? Date.parse(String(text)) : NaN;
  if (Number.isNaN(time)) throw new Error(`${text} is no date. Write it as YYYY-MM-DD.`);
  return time;
}

/** 用户还没有授权时，说明原因，页面的其余部分照常使用。 @type {typeof riziro.tools.register} */
async function register(name, run) {
  try {
    await riziro.tools.register(name, run);
  } catch (error) {
    output.value = /** @type {{ message: string }} */ (error).message;
  }
}

// 先注册工具：Agent 调用时，这个页面会在后台打开，等它注册。
await register("count_workdays", async ({ from, to }) => {
  const [first, last] = [timeOf(from), timeOf(to)];
  // Bounds the loop below. Both ends count, so Monday to Friday gives 5 without holidays, and an
  // end before the start gives 0.
  if (last - first > 10_000 * DAY) throw new Error("At most 10,000 days.");
  const isWorkday = await readCalendar();
  let workdays = 0;
  for (let time = first; time <= last; time += DAY) if (isWorkday(time)) workdays++;
  return { workdays };
});

await register("add_workdays", async ({ from, days }) => {
  let time = timeOf(from);
  let left = Number(days);
  if (!Number.isInteger(left) || left < 1 || left > 1000)
    throw new Error("days must be a whole number from 1 to 1000.");
  const isWorkday = await readCalendar();
  // Steps before it looks, so the first day itself does not count: one workday after a Friday is
  // the Monday, if that is no holiday.
  while (left > 0) if (isWorkday((time += DAY))) left--;
  return { date: new Date(time).toISOString().slice(0, 10) };
});

for (const field of document.querySelectorAll("textarea")) {
  field.value = /** @type {string} */ ((await riziro.storage.get(field.name)) ?? "");
  // 在这之前写下的字会被盖掉，所以现在才能写。
  field.disabled = false;
  // The name of the field is also its key in the storage, for reading above and for writing here.
  field.onchange = async () => {
    await riziro.storage.set(field.name, field.value);
    output.value = "已保存";
  };
}
