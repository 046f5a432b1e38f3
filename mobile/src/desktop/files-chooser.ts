/** Lets the user choose files in the browser's dialog. The page may read them from any folder. Returns none if the user cancels. */
export function chooseFiles({ accept = '', multiple = false }: { accept?: string; multiple?: boolean } = {}): Promise<File[]> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple, hidden: true });
  return new Promise((resolve) => {
    input.onchange = input.oncancel = () => {
      input.remove();
      resolve([...(input.files ?? [])]);
    };
    // An input outside the document may be garbage-collected while its dialog is open.
    document.body.append(input);
    input.click();
  });
}
