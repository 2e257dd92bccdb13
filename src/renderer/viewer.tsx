/** A page for one file, which its address names. It stands in browsers that have no line to the host. */
import { createRoot } from "react-dom/client";
import "./ui/styles.css";
import { standInForHost } from "./views/preview/standalone/host-stand-in";

const query = new URLSearchParams(location.search);
const source = query.get("src") ?? "";
const name = query.get("name") ?? "";
if (name) document.title = name;
standInForHost(source, name);

// Whatever shows files asks the host from its first line on.
const { ViewerPage, applyTokens } = await import("./views/preview/standalone/viewer-page");
applyTokens(query.get("tokens"));
createRoot(document.getElementById("viewer")!).render(<ViewerPage source={source} name={name} />);
