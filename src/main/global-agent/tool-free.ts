import { readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { objectOrEmpty } from '#shared/forms'
import { isRecord } from '#shared/unknown'

const WITHOUT_TOOLS = {
  tool_mode: 'direct',
  multi_agent_version: 'disabled',
  shell_type: 'disabled',
  apply_patch_tool_type: null,
  experimental_supported_tools: [],
  supports_search_tool: false,
  node_repl_disabled: true,
  include_skills_usage_instructions: false,
  include_plugin_usage_instructions: false,
  include_apps_usage_instructions: false,
}

/** Codex's own list of models, with their tools switched off; all else stays as Codex wrote it. */
function toolFreeModels(models: unknown): object[] {
  const isModel = (model: unknown) => isRecord(model) && typeof model.slug === 'string'
  if (!Array.isArray(models) || models.length === 0 || !models.every(isModel))
    throw new Error('Codex не подтвердил каталог моделей для изолированного агента')
  return models.map((model) => ({ ...model, ...WITHOUT_TOOLS }))
}

async function cachedModels(env: Record<string, string>): Promise<unknown[] | undefined> {
  const file = join(env.CODEX_HOME || join(homedir(), '.codex'), 'models_cache.json')
  const { models } = objectOrEmpty(
    await readFile(file, 'utf8')
      .then(JSON.parse)
      .catch(() => undefined),
  )
  return Array.isArray(models) && models.length > 0 ? models : undefined
}

/** `discover` makes Codex write its list. Answers the catalog's path. */
export async function prepareToolFreeCatalog(
  folder: string,
  env: Record<string, string>,
  discover: () => Promise<unknown>,
): Promise<string> {
  let models = await cachedModels(env)
  if (!models) {
    await discover()
    models = await cachedModels(env)
  }
  if (!models) throw new Error('Откройте Codex один раз, чтобы загрузить каталог моделей')
  const path = join(folder, 'models-no-tools.json')
  await writeFile(path, JSON.stringify({ models: toolFreeModels(models) }))
  return path
}
