import { idOrNothing, objectOrEmpty, onlyObjects, parsedOrNothing, textOrEmpty } from '#shared/base'
import type { CanonSession } from '#shared/programs/canon'
import type { Opencode } from './program.ts'
import { IO_TIMEOUT_MS } from './run.ts'
import { type OpencodeModel, parseModels, pickModel } from './subcommands.ts'

/**
 * The default model of the user's configuration, wherever OpenCode finds that: 1.x answers the merged configuration,
 * 2.x its sources, the strongest last. The answer may hold keys, so nothing of it is logged or shown.
 */
async function configuredModel(opencode: Opencode): Promise<OpencodeModel | undefined> {
  const { stdout } = await opencode.run(['debug', 'config'], ['api', '--standalone', 'config.get'], IO_TIMEOUT_MS)
  const config = parsedOrNothing(stdout.toString())
  if (opencode.major < 2) return parseModels(textOrEmpty(objectOrEmpty(config).model))[0]
  const named = onlyObjects(config).flatMap(({ info }) => {
    const { providerID, model } = objectOrEmpty(objectOrEmpty(info).model)
    return idOrNothing(providerID) && idOrNothing(model) ? parseModels(`${providerID}/${model}`) : []
  })
  return named.at(-1)
}

/** The model that goes on with a conversation: one that the user chose for OpenCode, or none. */
export async function modelFor(
  opencode: Opencode,
  meta: CanonSession['meta'],
  warnings: string[],
): Promise<OpencodeModel | undefined> {
  const configured = await configuredModel(opencode)
  // A conversation that comes from OpenCode has its model by the user's choice too.
  const ownCounts = !configured || meta.sourceProvider === 'opencode'
  const listed = ownCounts
    ? parseModels((await opencode.run(['models'], ['models', '--standalone'])).stdout.toString())
    : []
  const model = pickModel(listed, meta) ?? configured
  if (model && model.modelID !== meta.model) {
    warnings.push(`модель беседы заменена на доступную в opencode: ${model.providerID}/${model.modelID}`)
  } else if (!model) {
    warnings.push(
      listed.length === 0
        ? 'opencode не назвал ни одной доступной модели: беседа перенесётся, но продолжить её удастся только с явным -m'
        : 'в настройках opencode не задана модель: беседа перенесётся, но перед первым промптом выберите модель в opencode',
    )
  }
  return model
}
