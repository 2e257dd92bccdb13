/*
 * Draws a tea shop as one page whose view follows from two pieces of state, the customer and the
 * chosen tea. The server is first asked who is signed in; then come the sign-in form, the search
 * or the checkout. These views hold only their own input and report back through callbacks, which
 * change the shared state and so the view. The recipient never passes through here: a framed form
 * of another site takes it, and must have done so before an order is accepted.
 */
import { useEffect, useState, type FormEvent } from "react";
import { createRoot } from "react-dom/client";

interface Tea {
  id: string;
  name: string;
  origin: string;
  price: number;
}

const post = (path: string, body: object) => fetch(path, { method: "POST", body: JSON.stringify(body) });

function Shop() {
  // Three states: undefined while the session is being asked for, a falsy name when nobody is
  // signed in, and otherwise the customer.
  const [customer, setCustomer] = useState<string>();
  const [chosen, setChosen] = useState<Tea>();
  useEffect(() => {
    void fetch("/api/session")
      .then((answer) => answer.json() as Promise<{ customer: string }>)
      .then((session) => setCustomer(session.customer));
  }, []);
  // Without this, a customer who is already signed in would see the sign-in form until the answer
  // comes.
  if (customer === undefined) return null;
  return (
    <main style={{ font: "16px/1.6 system-ui", maxWidth: 640, margin: "2rem auto", padding: "0 1rem" }}>
      <h1>山间茶铺</h1>
      {customer && <p>你好，{customer}</p>}
      {!customer ? (
        <SignIn onSignedIn={setCustomer} />
      ) : chosen ? (
        <Checkout tea={chosen} customer={customer} onBack={() => setChosen(undefined)} />
      ) : (
        <Search onChosen={setChosen} />
      )}
    </main>
  );
}

function SignIn({ onSignedIn }: { onSignedIn(name: string): void }) {
  const [name, setName] = useState("");
  const [password, setPassword] = useState("");
  const [failure, setFailure] = useState("");
  async function signIn(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load the page anew, losing all state.
    event.preventDefault();
    const answer = await post("/api/session", { name, password });
    if (answer.ok) onSignedIn(name);
    else setFailure("用户名或密码不对");
  }
  return (
    <form onSubmit={(event) => void signIn(event)}>
      <label>
        用户名 <input value={name} onChange={(event) => setName(event.target.value)} />
      </label>
      <label>
        密码 <input type="password" value={password} onChange={(event) => setPassword(event.target.value)} />
      </label>
      <button>登录</button>
      <p role="alert">{failure}</p>
    </form>
  );
}

function Search({ onChosen }: { onChosen(tea: Tea): void }) {
  const [wanted, setWanted] = useState("");
  const [teas, setTeas] = useState<Tea[]>([]);
  // Also runs once at the start, before anything is typed, so the first list is whatever the
  // server gives for an empty search. After that, each change of the input asks again.
  useEffect(() => {
    void fetch(`/api/teas?q=${encodeURIComponent(wanted)}`)
      .then((answer) => answer.json() as Promise<Tea[]>)
      .then(setTeas);
  }, [wanted]);
  return (
    <>
      <input aria-label="找茶" type="search" value={wanted} onChange={(event) => setWanted(event.target.value)} />
      <ul>
        {teas.map((tea) => (
          <li key={tea.id}>
            {tea.name}（{tea.origin}）{tea.price} 元 <button onClick={() => onChosen(tea)}>选 {tea.name}</button>
          </li>
        ))}
      </ul>
      <button>随便看看</button>
    </>
  );
}

function Checkout({ tea, customer, onBack }: { tea: Tea; customer: string; onBack(): void }) {
  const [number, setNumber] = useState<number>();
  const [failure, setFailure] = useState("");
  // Another site, as that of a delivery service would be.
  const address = `http://localhost:${location.port}/address?customer=${encodeURIComponent(customer)}`;
  async function order() {
    // Declining ends here: the message is set, nothing is posted, and the button can be pressed
    // again.
    if (!confirm(`确定订购${tea.name}，共 ${tea.price} 元？`)) return setFailure("没有订购");
    // Carries the tea's name alone. The recipient went to the server from the frame, so a refusal
    // is shown as a request to fill it in there.
    const answer = await post("/api/orders", { tea: tea.name });
    if (answer.ok) setNumber(((await answer.json()) as { number: number }).number);
    else setFailure("请先填写收货人");
  }
  // Compared with undefined, so that an order numbered 0 would count as placed too.
  if (number !== undefined) {
    return (
      <>
        <p>订购成功，订单号 {number}。</p>
        <a href="/receipt">下载收据</a> <button onClick={onBack}>继续看茶</button>
      </>
    );
  }
  return (
    <>
      <h2>订购{tea.name}</h2>
      <iframe title="收货地址" src={address} style={{ width: "100%", height: 160, border: "1px solid #ccc" }} />
      <p role="alert">{failure}</p>
      <button onClick={() => void order()}>提交订单</button> <button onClick={onBack}>返回</button>
    </>
  );
}

createRoot(document.querySelector("#root")!).render(<Shop />);
