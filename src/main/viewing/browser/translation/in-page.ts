/**
 * Scripts that run in a page, in a world of their own: the page sees no more of them than its changed texts. Only texts
 * are replaced, so links and whatever else stands around them stay as they are.
 */

const MOST_TEXTS = 4000;

/** Finds what can be translated, and answers the texts. */
export const collectTexts = `(() => {
  // What stands in an editor would be saved by the site. Names of things may say that they are none to translate, a page that
  // says so of itself is asked for all the same.
  const unreadable = "script,style,noscript,template,svg,iframe,textarea,input,select,option,code,pre," +
    "[translate=no]:not(html,body,body>*),[contenteditable]:not([contenteditable=false])";
  const isWord = (text) =>
    text.length > 1 &&
    !/^[\\d\\s%.,;:?!()[\\]'"-]+$/.test(text) &&
    !/^https?:\\/\\//i.test(text) &&
    !/^\\S+@[\\w.-]+$/.test(text);
  const isShown = new Map();
  const shows = (element) => {
    if (!isShown.has(element)) {
      const { width, height } = element.getBoundingClientRect();
      isShown.set(element, (width > 0 || height > 0) &&
        element.checkVisibility({ visibilityProperty: true, opacityProperty: true }));
    }
    return isShown.get(element);
  };
  const walker = document.createTreeWalker(document.body ?? document, NodeFilter.SHOW_TEXT);
  const found = [];
  for (let visited = 0; visited < ${MOST_TEXTS} && walker.nextNode(); visited++) {
    const node = walker.currentNode;
    const parent = node.parentElement;
    const text = node.data.replace(/\\s+/g, " ").trim();
    if (parent && isWord(text) && !parent.closest(unreadable) && !parent.isContentEditable && shows(parent)) found.push({ node, before: node.data, text });
  }
  globalThis.collectedTexts = found;
  return found.map(({ text }) => text);
})()`;

/** Writes the translations, in the order of the texts, and answers how many found their text unchanged. */
export const writeTranslations = (translations: readonly string[]) => `(() => {
  const translations = ${JSON.stringify(translations)};
  const written = [];
  for (const [index, { node, before }] of (globalThis.collectedTexts ?? []).entries()) {
    if (!translations[index] || !node.isConnected || node.data !== before) continue;
    const after = /^\\s*/.exec(before)[0] + translations[index] + /\\s*$/.exec(before)[0];
    node.data = after;
    written.push({ node, before, after });
  }
  globalThis.collectedTexts = undefined;
  globalThis.translatedTexts = written;
  return written.length;
})()`;

/** Puts the page's own texts back, except where the page has written others since. */
export const restoreTexts = `(() => {
  for (const { node, before, after } of globalThis.translatedTexts ?? []) if (node.data === after) node.data = before;
  globalThis.translatedTexts = undefined;
})()`;
