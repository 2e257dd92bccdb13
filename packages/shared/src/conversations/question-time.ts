/** When something was asked, in the words in which models are told. Written by hand: they have to stay the same for good. */

const two = (part: number) => String(part).padStart(2, "0");

function zoneOf(time: Date): string {
  const offset = -time.getTimezoneOffset();
  const minutes = Math.abs(offset);
  return `UTC${offset < 0 ? "-" : "+"}${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`;
}

const describeDay = (time: Date) =>
  `${time.getFullYear()}年${time.getMonth() + 1}月${time.getDate()}日 星期${"日一二三四五六"[time.getDay()]}`;

/**
 * Each question tells its own time: a clock in the system text would make the provider read, and the person pay for,
 * the whole history anew with every question.
 */
export function withQuestionTime(content: string, askedAt: number): string {
  const time = new Date(askedAt);
  const clock = `${two(time.getHours())}:${two(time.getMinutes())}`;
  return `<asked-at>${describeDay(time)} ${clock}（${zoneOf(time)}）</asked-at>\n${content}`;
}

export const QUESTION_TIMES_EXPLAINED = "每个问题前的 <asked-at> 是应用附上的提问时间，不是用户写的。回复里不要写它。";

/** For whoever cannot give each question its time. Without the clock, the text stays the same for a day. */
export function dayLine(time: Date): string {
  return `当前日期：${describeDay(time)}（${zoneOf(time)}）`;
}
