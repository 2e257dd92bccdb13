/** @typedef {{ id: string, text: string }} Excerpt */

const form = /** @type {HTMLFormElement} */ (document.querySelector("form"));
const field = /** @type {HTMLTextAreaElement} */ (document.querySelector("textarea"));
const list = /** @type {HTMLElement} */ (document.querySelector("ul"));
const status = /** @type {HTMLElement} */ (document.querySelector("[role=status]"));

/** 页面可能同时开着几个，所以每次都从存储里读。 */
const read = async () => /** @type {Excerpt[]} */ ((await riziro.storage.get("excerpts")) ?? []);

/** @param {Excerpt[]} excerpts */
async function save(excerpts) {
  // The list is drawn only after the storage has accepted it, so a failed write leaves the old
  // entries on the page.
  await riziro.storage.set("excerpts", excerpts);
  show(excerpts);
}

/** @param {Excerpt} excerpt */
async function keep(excerpt) {
  // An excerpt with a known id replaces the old one and moves to the front, so it is not listed
  // twice.
  const others = (await read()).filter(({ id }) => id !== excerpt.id);
  await save([excerpt, ...others]);
  status.textContent = "已收进摘录本";
}

/** @param {Excerpt[]} excerpts */
function show(excerpts) {
  list.replaceChildren(
    ...excerpts.map(({ id, text }) => {
      const [entry, paragraph, button] = ["li", "p", "button"].map((name) => document.createElement(name));
      paragraph.textContent = text;
      button.textContent = "删除";
      // Reads again at the click and removes only this id, so entries that another page has added
      // since the list was drawn stay.
      button.onclick = async () => save((await read()).filter((each) => each.id !== id));
      entry.append(paragraph, button);
      return entry;
    }),
  );
}

/** 从消息旁的菜单打开时，收下选中的文字；没有选中，就收下整条消息。 */
async function keepWhatWasChosen() {
  try {
    const context = await riziro.context.read();
    const text = context?.selection ?? context?.messages[0]?.text;
    if (!context?.messageId || !text) return;
    // A text of 12 characters from message m1 gets the id "m1:12". It depends only on the choice,
    // so the same choice is recognised after a reload.
    const id = `${context.messageId}:${text.length}`;
    // 页面重新载入或切换深浅色以后，读到的还是这一条，而用户可能已经把它删掉了。
    const taken = /** @type {string[]} */ ((await riziro.storage.get("taken")) ?? []);
    if (taken.includes(id)) return void (status.textContent = "这段话已经收过");
    // The newest ids come first and the list ends at 1000, so the oldest drop out. This list is
    // separate from the excerpts, so deleting an excerpt does not make its id new again.
    await riziro.storage.set("taken", [id, ...taken].slice(0, 1000));
    await keep({ id, text });
  } catch (error) {
    status.textContent = /** @type {{ message: string }} */ (error).message;
  }
}

// Text typed by hand gets a random id, so the same words can be kept more than once. The field is
// emptied only after they are stored.
form.onsubmit = async (event) => {
  event.preventDefault();
  await keep({ id: crypto.randomUUID(), text: field.value });
  form.reset();
};

// The stored excerpts are shown first, so they are there even if there is nothing to take in.
show(await read());
await keepWhatWasChosen();
// 页面已经开着，又从另一条消息打开。
riziro.onContextChanged(() => void keepWhatWasChosen());
