/** Lines in which a model tells itself to begin its answer, how long it shall be, or what to leave out of it. */
const NOTE_TO_SELF =
  /^(?:[ \t]*(?:写|开始写|直接写|输出|汇报|答复|正文).{0,8}[。：:][ \t]*$|.{0,8}(?:篇幅|长度).{0,24}字.{0,12}[。.][ \t]*$|不要(?:以|问|复述).*)/gm;
const FINISHED = /[。！？.!?）)」』”"'`~|]$/;
const BLOCK_START = /^(?:#{1,6} |[-*+] |\||>|\d+[.、] )/m;
const SHORTEST_PROSE = 120;

/**
 * Some models write their answer at the end of their thinking and then say nothing. What follows their last note to
 * themselves is taken for the answer, if it is finished and looks like one.
 */
export function replyWithinThinking(thinking: string): string | undefined {
  const note = [...thinking.matchAll(NOTE_TO_SELF)].at(-1);
  if (!note) return undefined;
  const reply = thinking.slice(note.index + note[0].length).trim();
  return FINISHED.test(reply) && (reply.length >= SHORTEST_PROSE || BLOCK_START.test(reply)) ? reply : undefined;
}
