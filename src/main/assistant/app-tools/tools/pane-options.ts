import { asEffort, asModel } from '#main/programs/chats'
import { textOrEmpty } from '#shared/base'

const given = (value: unknown) => textOrEmpty(value).trim()

/** What a model says of a new pane. A wrong value is refused: the pane's record would keep it. */
export function paneOptions<Agent extends string>(pane: Record<string, unknown>, agents: readonly Agent[]) {
  const [agent, model, effort, title] = [pane.agent, pane.model, pane.effort, pane.title].map(given)
  const known = agents.find((each) => each === agent)
  if (!known) throw new Error(`неизвестный агент: ${agent || '—'}`)
  if (model && !asModel(model)) throw new Error(`недопустимое имя модели: ${model}`)
  if (effort && !asEffort(effort)) throw new Error(`неизвестный уровень усилий: ${effort}`)
  return { agent: known, ...(model && { model }), ...(effort && { effort }), ...(title && { title }) }
}
