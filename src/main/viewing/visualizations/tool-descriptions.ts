/** The contract of in-session visualizations, as the descriptions of the two tools tell it to the model. */

export const PRESENT_VISUALIZATION_DESCRIPTION = [
  "Present a chart or an interactive explanation inside the current session. Read the present-visualization Skill before authoring one, and never substitute a Markdown table, Mermaid or ASCII drawing for it.",
  "Chart: pass `chart` and no `filePath`. Use only reviewed, finite data: no invented values, no chart-library options, script or styling. Types are bar, line, pie and scatter, with at most 200 rows and 8 series; every row has the same fields, and what a series draws is a number in each (leave out a row that lacks one, aggregate more rows than that). A pie needs `nameKey`, `valueKey` and one series whose `dataKey` equals `valueKey`; a scatter needs a numeric `xKey`; `layout` 'vertical' draws horizontal bars.",
  "Fragment: write an HTML file and pass its `filePath` with format 'fragment'; the root element is `#widget`. Non-ASCII content needs a complete HTML document with `<meta charset=\"UTF-8\">`; ASCII content may be a bare fragment. Use inline CSS and script and data: images only, in normal flow with its natural height. No event-handler attributes, external resources, CDNs, links, forms or network access. Write formulas as \\( \\) inline and \\[ \\] for display; dollar signs are not rendered.",
  "State: `riziroVisualization.setState(state)` keeps plain JSON of at most 16 KiB, and the 'stateUpdated' event gives it back. `riziroVisualization.selectObject(id)` and the attribute `data-riziro-object-id` may only use objects declared in `objects`.",
  "Update: pass both `visualizationId` and `baseRevision` from the previous result; when an update fails, the previous version stays. Nothing is published in plan mode.",
].join("\n");

/**
 * Goes to the model as the description of `inspect_visualization`, which answers with the record,
 * the HTML and the objects of one revision. For a chart that HTML is an empty string, since its
 * content is in the record. The second sentence sets the bounds of the answer: the tool returns
 * stored data and draws nothing, so the model must not report from it how a visualization looks or
 * whether it reacts. A change to what the tool returns needs a change here too, because the model
 * learns of it through this text.
 */
export const INSPECT_VISUALIZATION_DESCRIPTION =
  "Read a saved visualization revision, source HTML and object list in the current session. This checks content; it does not claim visual or interaction verification.";
