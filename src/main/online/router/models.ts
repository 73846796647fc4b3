import type { RouterModel } from '#shared/online/router'
import { isModelId } from '#shared/programs/harness'
import { ROUTER_DEFAULT_MODEL } from './agent-env.ts'
import type { RouterRecord } from './record.ts'

const DEFAULT_MAX_OUTPUT = 8192

export function modelId(text: string): string {
  const id = text.trim()
  if (!isModelId(id)) throw new Error('Некорректный идентификатор модели')
  return id
}

/** A client's own choice counts only when the router has that model. */
export function resolveModel(
  { model, status }: Pick<RouterRecord, 'model' | 'status'>,
  requested = '',
): { id: string; maxOutput?: number } {
  const known = (id: string) => status.models.find((each) => each.id === id)
  const { id, maxOutput = 0 } = known(requested) ?? known(model) ?? { id: model }
  return { id, maxOutput: maxOutput || (id === ROUTER_DEFAULT_MODEL ? DEFAULT_MAX_OUTPUT : undefined) }
}

const rankOf = ({ live, featured }: RouterModel) => (live ? 0 : 2) + (featured ? 0 : 1)

/** Models that work now come first. */
export const sortModels = (models: readonly RouterModel[]): RouterModel[] =>
  [...models].sort((a, b) => rankOf(a) - rankOf(b) || a.label.localeCompare(b.label, 'ru'))
