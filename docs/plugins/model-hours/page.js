/**
 * Lets the user choose which model is used between a start and an end time, and keeps these
 * choices as routing rules. Models and stored rules are loaded first, since the rest of the page
 * needs both. Adding and deleting go through save, which drops rules with missing models, stores
 * the others and then redraws the list.
 */
const form = /** @type {HTMLFormElement} */ (document.querySelector("form"));
const select = /** @type {HTMLSelectElement} */ (document.querySelector("select"));
const list = /** @type {HTMLElement} */ (document.querySelector("ul"));
const output = /** @type {HTMLOutputElement} */ (document.querySelector("output"));

const [models, stored] = await Promise.all([riziro.models.list(), riziro.routing.getRules()]).catch((error) => {
  // 多半是用户还没有授权。授权以后，页面会重新载入。
  output.value = error.message;
  // The form is blocked, and throwing again ends the module here, so nothing below runs without
  // models and rules.
  form.inert = true;
  throw error;
});
// The value of an option is its position in models, which the submit handler uses to find the
// model again.
select.append(
  ...models.map(({ channelName, modelName }, index) => new Option(`${modelName} · ${channelName}`, `${index}`)),
);

let rules = stored;
show();

/** 用户可能已经停用了规则里的模型，这样的规则不能再保存。 @param {(typeof rules)[number]} rule */
function isUsable({ channelId, modelId }) {
  return models.some((model) => model.channelId === channelId && model.modelId === modelId);
}

/** @param {typeof rules} next */
async function save(next) {
  try {
    // With three rules, one of them for a missing model, two are stored and the message appears.
    // The variable rules changes only after setRules has succeeded, so after an error the page
    // still shows what was there before.
    const usable = next.filter(isUsable);
    await riziro.routing.setRules(usable);
    output.value = usable.length < next.length ? "模型已停用的时段也一起删除了" : "";
    rules = usable;
    show();
  } catch (error) {
    const { message, details } = /** @type {RiziroPluginError} */ (error);
    output.value = details?.problems?.join("；") ?? message;
  }
}

function show() {
  list.replaceChildren(
    ...rules.map((rule) => {
      const [entry, text, button] = ["li", "span", "button"].map((name) => document.createElement(name));
      text.textContent = `${rule.start} 到 ${rule.end}：${rule.title}${isUsable(rule) ? "" : "（模型已停用）"}`;
      button.textContent = "删除";
      // Compares the objects themselves, which works because the buttons are made anew from the
      // current rules on each show.
      button.onclick = () => save(rules.filter((each) => each !== rule));
      entry.append(text, button);
      return entry;
    }),
  );
}

form.onsubmit = (event) => {
  event.preventDefault();
  const { start, end } = /** @type {Record<string, string>} */ (Object.fromEntries(new FormData(form)));
  const { channelId, modelId, modelName } = models[Number(select.value)];
  void save([...rules, { id: crypto.randomUUID(), title: modelName, channelId, modelId, start, end }]);
};
