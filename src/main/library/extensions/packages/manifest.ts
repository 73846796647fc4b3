import { satisfies, valid, validRange } from 'semver'
import type { ExtensionManifest, NetworkRule } from '#shared/library/items'
import { SUPPORTED_API_VERSIONS } from './limits.ts'
import { MANIFEST_SCHEMA } from './manifest-schema.ts'
import { packagePath } from './package-path.ts'
import { checkSchema, createValidator } from './tool-schema.ts'

const MANIFEST_LENGTH = 128_000

function assertForm(raw: unknown): asserts raw is ExtensionManifest {
  const validator = createValidator()
  const isShort = JSON.stringify(raw).length <= MANIFEST_LENGTH
  if (!isShort || !validator.validate(MANIFEST_SCHEMA, raw)) {
    throw new Error(`Неверный манифест: ${isShort ? validator.errorsText() : 'слишком длинный'}`)
  }
}

function assertUnique(entries: readonly { id: string }[] = []) {
  if (new Set(entries.map(({ id }) => id)).size < entries.length) throw new Error('Повторяющийся идентификатор')
}

function assertOrigin({ origin, local }: NetworkRule) {
  const url = URL.canParse(origin) ? new URL(origin) : undefined
  const isAllowed = url?.protocol === 'https:' || (local && url?.protocol === 'http:')
  if (url?.origin !== origin || !isAllowed) {
    throw new Error('Укажите точный HTTPS origin; HTTP разрешён только для локального стенда')
  }
}

/** Answers the manifest, and fails with the first thing that is wrong with it. */
export function parseManifest(raw: unknown, platform: string = process.platform): ExtensionManifest {
  assertForm(raw)
  const { version, engines, platforms, main, pages, commands, tools = [], permissions, network = [], activation } = raw
  const isSupported = SUPPORTED_API_VERSIONS.some((known) => satisfies(known, engines.yelto))
  if (!valid(version) || !validRange(engines.yelto) || !isSupported) {
    throw new Error('Несовместимая версия Plugin API')
  }
  if (platforms && !platforms.includes(platform)) throw new Error('Плагин не поддерживает эту ОС')
  if (!/\.m?js$/.test(packagePath(main))) throw new Error('main должен быть JavaScript-модулем')
  for (const { entry } of pages) {
    if (!packagePath(entry).endsWith('.html')) throw new Error('Страница должна быть HTML')
  }
  for (const entries of [pages, commands, tools]) assertUnique(entries)
  for (const { inputSchema, outputSchema } of tools) {
    checkSchema(inputSchema)
    if (outputSchema) checkSchema(outputSchema)
  }
  if (tools.length > 0 && !permissions.includes('agentTools')) throw new Error('Нужно разрешение agentTools')
  if (activation?.includes('background') && !permissions.includes('background')) {
    throw new Error('Нужно разрешение background')
  }
  for (const rule of network) assertOrigin(rule)
  return raw
}
