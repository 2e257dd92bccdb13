/** The form of a delivery service: a web component, in a frame of another site. */
import { useState } from "react";
import { createRoot } from "react-dom/client";

function Recipient() {
  const [recipient, setRecipient] = useState("");
  const [saved, setSaved] = useState("");
  async function save() {
    // The shop puts the name into this page's address with `encodeURIComponent`, and `get` undoes
    // that: `A&B` travels as `A%26B` and arrives whole. Without the parameter it gives null, which
    // is then posted as such.
    const customer = new URLSearchParams(location.search).get("customer");
    await fetch("/api/recipient", { method: "POST", body: JSON.stringify({ customer, recipient }) });
    // Holds the value from the click, so typing during the request does not alter what is
    // reported.
    setSaved(recipient);
  }
  return (
    <>
      <label>
        收货人 <input value={recipient} onChange={(event) => setRecipient(event.target.value)} />
      </label>
      <button onClick={() => void save()}>保存收货人</button>
      {saved && <p>已保存：{saved}</p>}
    </>
  );
}

customElements.define(
  "delivery-form",
  class extends HTMLElement {
    connectedCallback() {
      // `attachShadow` throws when called twice on one element, so the element can be attached
      // only once.
      createRoot(this.attachShadow({ mode: "open" })).render(<Recipient />);
    }
  },
);
document.querySelector("#root")!.append(document.createElement("delivery-form"));
