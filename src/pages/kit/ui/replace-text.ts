/**
 * Puts a ready text in the place of all that the field holds, as if the user had pasted it there: Ctrl+Z brings his own
 * words back.
 */
export function replaceText(field: HTMLTextAreaElement | null, text: string): void {
  field?.focus()
  if (!field || document.activeElement !== field) return
  field.select()
  document.execCommand('insertText', false, text)
}
