const form = /** @type {HTMLFormElement} */ (document.querySelector("form"));
const select = /** @type {HTMLSelectElement} */ (document.querySelector("select"));
const list = /** @type {HTMLElement} */ (document.querySelector("ul"));
const output = /** @type {HTMLOutputElement} */ (document.querySelector("output"));

const models = await riziro.models.list();
select.append(
  ...models.map(({ channelName, modelName }, index) => new Option(`${modelName} · ${channelName}`, `${index}`)),
);

let rules = await riziro.routing.getRules();
show();

/** @param {typeof rules} next */
async function save(next) {
  try {
    await riziro.routing.setRules(next);
    rules = next;
    output.value = "";
    show();
  } catch (error) {
    output.value = /** @type {{ message: string }} */ (error).message;
  }
}

function show() {
  list.replaceChildren(
    ...rules.map((rule) => {
      const [entry, text, button] = ["li", "span", "button"].map((name) => document.createElement(name));
      text.textContent = `${rule.start} 到 ${rule.end}：${rule.title}`;
      button.textContent = "删除";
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
