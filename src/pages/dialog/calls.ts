import { DIALOG_CALL_PATH, type DialogCalls, type DialogResult } from '#shared/window/dialogs'

/** Asks the window layer. A dialog has no bridge: it may open before the application has started. */
export async function call<Name extends keyof DialogCalls>(
  name: Name,
  ...args: Parameters<DialogCalls[Name]>
): Promise<ReturnType<DialogCalls[Name]>> {
  const answer = await fetch(DIALOG_CALL_PATH, { method: 'POST', body: JSON.stringify([name, ...args]) })
  return answer.json()
}

/** The window may be gone before the answer comes. */
export const close = (result: DialogResult): void => void call('close', result).catch(() => {})
