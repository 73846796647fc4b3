// What a page asks for is checked here, before anything of it runs.

import { realpath, stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { objectOrEmpty } from '#shared/base'
import type { CatalogItem, DiscoveryPlan, DiscoveryStart } from '#shared/library/items'
import type { InputValues } from './server-entry.ts'

const MOST_TOOLS = 100
const TOOL_NAME = /^[\w.:-]{1,128}$/
const LONGEST_VALUE = 16_000

/** A request whose fields may be anything. */
export type Raw<T> = { readonly [Name in keyof T]?: unknown }

/** What the user has allowed for the probes of one run. */
export interface Approved {
  /** Private addresses and plain HTTP may be reached too. */
  allowLocal: boolean
  requiredTools: readonly string[]
  /** By item id. */
  values: ReadonlyMap<string, InputValues>
}

export async function projectFolder(root: unknown): Promise<string> {
  if (typeof root !== 'string' || !root.trim()) throw new Error('Выберите папку проекта')
  const folder = await realpath(resolve(root))
  if (dirname(folder) === folder || !(await stat(folder)).isDirectory()) {
    throw new Error('Выберите папку проекта, не корень диска')
  }
  return folder
}

const isToolList = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.length <= MOST_TOOLS &&
  value.every((name) => typeof name === 'string' && TOOL_NAME.test(name))

function valuesFor({ id, inputs }: CatalogItem, byItem: ReadonlyMap<string, unknown>): InputValues {
  const given = new Map(Object.entries(objectOrEmpty(byItem.get(id))))
  const values = inputs.map(({ key, required }) => {
    const value = given.get(key) ?? ''
    const fits = typeof value === 'string' && value.length <= LONGEST_VALUE && !value.includes('\0')
    if (!fits || (required && !value.trim())) throw new Error('Заполните параметры выбранных кандидатов')
    return [key, value]
  })
  return Object.fromEntries(values)
}

/** Only what the plan's candidates ask for is taken. */
export function approvedFor({ candidates }: DiscoveryPlan, request: Raw<DiscoveryStart>): Approved {
  const { allowLocal, requiredTools, inputs } = request
  if (!isToolList(requiredTools)) throw new Error('Некорректный список требуемых инструментов')
  const byItem = new Map(Object.entries(objectOrEmpty(inputs)))
  const values = new Map(candidates.map(({ item }) => [item.id, valuesFor(item, byItem)]))
  return { allowLocal: allowLocal === true, requiredTools, values }
}
