import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { HarnessId } from '#shared/programs/harness'
import { withPathQuoted } from './begun-path.ts'

const root = mkdtempSync(join(tmpdir(), 'commands-'))
const place = { folder: join(root, 'site', 'web'), home: join(root, 'home') }

beforeAll(() => {
  for (const file of [
    'site/.claude/commands/shop/fix.md',
    'site/.claude/skills/audit/SKILL.md',
    'site/.claude/skills/audit/checkout/notes.md',
    'home/commands/mine.md',
    'home/plugins/cache/shop/tools/1.0/commands/feature.md',
    'home/plugins/cache/shop/tools/1.0/cart.md',
  ]) {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), '')
  }
})
afterAll(() => rmSync(root, { recursive: true }))

test.each<[HarnessId, string, string?]>([
  ['claude', '/logout возвращает 404', '`/logout` возвращает 404'],
  ['claude', ' /login\nотдаёт 500', ' `/login`\nотдаёт 500'],
  ['claude', '/checkout: падает', '`/checkout`: падает'],
  ['claude', '/cart падает', '`/cart` падает'],
  ['claude', '/model: отдаёт 500', '`/model`: отдаёт 500'],
  ['claude', '/api/users отдаёт 500'],
  ['claude', '/clear'],
  ['claude', '/model opus'],
  ['claude', '/goal resume'],
  ['claude', '/fix 123'],
  ['claude', '/audit вход'],
  ['claude', '/mine вход'],
  ['claude', '/feature корзина'],
  ['claude', '/tools:feature корзина'],
  ['codex', '/корзина падает', '`/корзина` падает'],
  ['codex', '/srv падает', '`/srv` падает'],
  ['codex', '/review src'],
  ['opencode', '/checkout падает'],
])('in %s "%s" is a task when it begins with a page, and a command otherwise', async (harness, text, task = text) => {
  expect(await withPathQuoted(text, harness, async () => place)).toBe(task)
})
