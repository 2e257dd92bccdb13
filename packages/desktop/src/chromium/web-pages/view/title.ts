/** Tells that the page has another title. */
export const titleScript = `
  if (window === top) {
    addEventListener("DOMContentLoaded", () => {
      let title = document.title;
      const look = () => {
        if (document.title !== title) tell("titled", {});
        title = document.title;
      };
      if (document.head) new MutationObserver(look).observe(document.head, { subtree: true, childList: true, characterData: true });
    });
  }
`;
