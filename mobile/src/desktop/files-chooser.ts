/** Asks for files through the window's own chooser, whose files the page may read wherever they lie. None when the user cancels. */
export function chooseFiles({ accept = '', multiple = false }: { accept?: string; multiple?: boolean } = {}): Promise<File[]> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept, multiple, hidden: true });
  return new Promise((resolve) => {
    input.onchange = input.oncancel = () => {
      input.remove();
      resolve([...(input.files ?? [])]);
    };
    // An input outside the document may be collected while its chooser is open.
    document.body.append(input);
    input.click();
  });
}
