// A skill works everywhere until the user limits it to some workspaces and panes. These limits are the rules here; they
// touch neither the skill nor the configuration of an agent program, and are applied at each launch of a pane.
import { existsSync, readFileSync } from 'node:fs'
import { yeltoPath } from '#main/base/platform'
import { isRecord, objectOrEmpty, onlyObjects, text, trimmed } from '#shared/base'
import type { MySkill, ReachReply, SkillReach } from '#shared/library/items'
import { damagedFile, isMissing, replaceTextSync, userMessage } from '#shared/platform'
import { isSkillName, resolveSkillVisibilityPaths } from '../visibility/switches.ts'

type Origin = MySkill['origin']
type Rules = Record<string, SkillReach>

export const EVERYWHERE: SkillReach = { mode: 'everywhere', workspaceIds: [], paneIds: [] }

const rulesFile = () => yeltoPath('skill-reach.json')

const uniqueStrings = (value: unknown): string[] =>
  Array.isArray(value) ? [...new Set(value.map(trimmed).filter(Boolean))] : []

function normalizeReach(value: unknown): SkillReach {
  const { mode, workspaceIds, paneIds } = objectOrEmpty(value)
  if (mode !== 'selected') return EVERYWHERE
  return { mode, workspaceIds: uniqueStrings(workspaceIds), paneIds: uniqueStrings(paneIds) }
}

export const reachKey = (slug: string, origin: Origin, workspaceId = ''): string =>
  origin === 'user' ? `user:${slug}` : `ws:${workspaceId}:${slug}`

function parseKey(key: string): { workspaceId?: string; slug: string } | undefined {
  const [, workspaceId, slug = ''] = /^(?:user|ws:(.*)):([^:]*)$/s.exec(key) ?? []
  return isSkillName(slug) ? { workspaceId, slug } : undefined
}

function rulesIn(stored: unknown): Rules {
  const { rules } = objectOrEmpty(stored)
  const entries = Object.entries(isRecord(rules) ? rules : {}).map(
    ([key, rule]) => [key, normalizeReach(rule)] as const,
  )
  return Object.fromEntries(entries.filter(([key, { mode }]) => parseKey(key) && mode === 'selected'))
}

/** Fails when there is a file that can't be read, or a damaged one of which no copy is kept. */
function parseFile(): Rules {
  let stored: string
  try {
    stored = readFileSync(rulesFile(), 'utf8')
  } catch (error) {
    if (isMissing(error)) return {}
    throw error
  }
  try {
    return stored.trim() ? rulesIn(JSON.parse(stored)) : {}
  } catch (error) {
    if (!damagedFile(rulesFile())) throw error
    return {}
  }
}

/** The rules by `reachKey`. Never fails: without its rules a skill works everywhere. */
export function readReachFile(): Rules {
  try {
    return parseFile()
  } catch {
    return {}
  }
}

/**
 * Without the limits of skills that the user no longer has: he could lift them nowhere, and they would hide the skills
 * that his projects have by these names.
 */
function rulesInForce(): Rules {
  const counts = (key: string) => {
    const { workspaceId, slug = '' } = parseKey(key) ?? {}
    return workspaceId !== undefined || existsSync(resolveSkillVisibilityPaths({ slug, scope: 'user' }).claudeSkillFile)
  }
  return Object.fromEntries(Object.entries(readReachFile()).filter(([key]) => counts(key)))
}

/** Rules that can't be read now must not be replaced by fewer ones. */
function changeRules(change: (rules: Rules) => void): void {
  const rules = parseFile()
  change(rules)
  replaceTextSync(rulesFile(), `${JSON.stringify({ version: 1, rules }, null, 2)}\n`)
}

/** Without what is closed meanwhile. A page that names no workspaces doesn't know them yet. */
function pruneReach(reach: SkillReach, known: unknown): SkillReach {
  const workspaces = onlyObjects(known)
  if (workspaces.length === 0) return reach
  const [ids, panes] = [
    workspaces.map(({ id }) => text(id)),
    workspaces.flatMap(({ paneIds }) => uniqueStrings(paneIds)),
  ]
  return {
    mode: reach.mode,
    workspaceIds: reach.workspaceIds.filter((id) => ids.includes(id)),
    paneIds: reach.paneIds.filter((id) => panes.includes(id)),
  }
}

export interface ReachChange {
  slug: string
  origin: Origin
  workspaceId?: string
  reach: unknown
  /** All workspaces of the page, with their panes. */
  known: unknown
}

export function setSkillReach({ slug, origin, workspaceId, reach: wanted, known }: ReachChange): ReachReply {
  const key = reachKey(slug, origin, workspaceId)
  if (!isSkillName(slug)) return { ok: false, error: 'Неизвестный скилл.' }
  if (origin === 'workspace' && !workspaceId) return { ok: false, error: 'Не удалось определить воркспейс скилла.' }
  const reach = pruneReach(normalizeReach(wanted), known)
  const limited = reach.mode === 'selected'
  if (limited && reach.workspaceIds.length + reach.paneIds.length === 0) {
    return { ok: false, error: 'Отметьте хотя бы один воркспейс или терминал.' }
  }
  try {
    changeRules((rules) => {
      if (limited) rules[key] = reach
      else delete rules[key]
    })
    return { ok: true, reach }
  } catch (error) {
    return { ok: false, error: `Не удалось сохранить область действия скилла: ${userMessage(error)}` }
  }
}

export function removeSkillReach(slug: string, origin: Origin, workspaceId?: string): void {
  const key = reachKey(slug, origin, workspaceId)
  if (!readReachFile()[key]) return
  try {
    changeRules((rules) => delete rules[key])
  } catch (error) {
    console.warn('[skills] правило удалённого скилла осталось:', error)
  }
}

/**
 * The skills that a pane must not see, or a chat in a workspace; one without a workspace, as a teammate's, sees them all. The
 * programs know skills by their names alone, so one rule is enough.
 */
export function offSlugsForPane(pane: { paneId?: string; workspaceId?: string }, rules = rulesInForce()): string[] {
  const { paneId = '', workspaceId = '' } = pane
  if (!paneId && !workspaceId) return []
  const off = Object.entries(rules).flatMap(([key, reach]) => {
    const rule = parseKey(key)
    const concerns = rule && (rule.workspaceId === undefined || rule.workspaceId === workspaceId)
    const inReach = (workspaceId && reach.workspaceIds.includes(workspaceId)) || reach.paneIds.includes(paneId)
    return concerns && !inReach ? [rule.slug] : []
  })
  return [...new Set(off)].sort()
}
