/**
 * Puts a ready text, or none, in the place of all that the field holds, as if the user had done so himself: Ctrl+Z brings
 * his own words back.
 */
export function replaceText(field: HTMLTextAreaElement | null, text: string): void {
  field?.focus()
  if (!field || document.activeElement !== field) return
  field.select()
  document.execCommand(text ? 'insertText' : 'delete', false, text)
}
