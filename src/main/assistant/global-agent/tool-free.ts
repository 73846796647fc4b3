import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { codexHome } from '#main/base/platform'
import { startProgram } from '#main/base/processes'
import { findEngine } from '#main/programs/one-shot'
import { isRecord, objectOrEmpty, withDeadline } from '#shared/base'

const BUILT_IN_MS = 20_000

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
  const file = join(env.CODEX_HOME || codexHome(), 'models_cache.json')
  const { models } = objectOrEmpty(
    await readFile(file, 'utf8')
      .then(JSON.parse)
      .catch(() => undefined),
  )
  return Array.isArray(models) && models.length > 0 ? models : undefined
}

/** A user with a key or a provider of his own is never sent a list of models: Codex then uses its built-in one. */
async function builtInModels(cwd: string, env: Record<string, string>) {
  const bin = await findEngine('codex')
  if (!bin) return
  let models: unknown
  const program = startProgram(bin, ['debug', 'models'], { cwd, env })
  program.onMessage((catalog) => {
    models = catalog.models
  })
  program.closeInput()
  await withDeadline(program.exited, BUILT_IN_MS, () => program.kill())
  return models
}

/** Answers the catalog's path. `discoverModels` makes Codex write its list. */
export async function prepareToolFreeCatalog(
  folder: string,
  env: Record<string, string>,
  discoverModels: () => Promise<unknown>,
): Promise<string> {
  let models: unknown = await cachedModels(env)
  if (!models) {
    await discoverModels()
    models = (await cachedModels(env)) ?? (await builtInModels(folder, env))
  }
  if (!models) throw new Error('Откройте Codex один раз, чтобы загрузить каталог моделей')
  const path = join(folder, 'models-no-tools.json')
  await writeFile(path, JSON.stringify({ models: toolFreeModels(models) }))
  return path
}
