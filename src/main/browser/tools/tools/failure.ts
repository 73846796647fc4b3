/** As the model reads it. What to do next stands in the message; only a human at work leaves nothing to do but wait. */
export function failureText(error: unknown): string {
  const { code, message } = error as { code?: unknown; message?: unknown }
  const known = typeof code === 'string' && code ? code : 'internal'
  const next = known === 'human_took_over' ? '. Потом сделай browser_snapshot: он мог многое изменить' : ''
  return `Ошибка ${known}: ${typeof message === 'string' ? message : String(error)}${next}`
}
