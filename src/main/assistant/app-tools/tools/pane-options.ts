import { asEffort, asModel, asPermissionMode } from '#main/programs/chats'
import { textOrEmpty } from '#shared/base'
import type { EngineOptions } from '#shared/programs/chats'

const given = (value: unknown) => textOrEmpty(value).trim()

/** A wrong value is refused: the pane's record would keep it, and its program not start with it. */
export function checkOptions({ model, effort, permissionMode }: EngineOptions): void {
  if (model && !asModel(model)) throw new Error(`недопустимое имя модели: ${model}`)
  if (effort && !asEffort(effort)) throw new Error(`неизвестный уровень усилий: ${effort}`)
  if (permissionMode && !asPermissionMode(permissionMode)) {
    throw new Error(`неизвестный режим разрешений: ${permissionMode}`)
  }
}

/** What a model says of a new pane. */
export function paneOptions<Agent extends string>(pane: Record<string, unknown>, agents: readonly Agent[]) {
  const [agent, model, effort, title] = [pane.agent, pane.model, pane.effort, pane.title].map(given)
  const known = agents.find((each) => each === agent)
  if (!known) throw new Error(`неизвестный агент: ${agent || '—'}`)
  checkOptions({ model, effort })
  return { agent: known, ...(model && { model }), ...(effort && { effort }), ...(title && { title }) }
}
