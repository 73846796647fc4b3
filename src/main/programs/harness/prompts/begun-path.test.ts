import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { folderAt, initRepo } from '#main/base/git/testing'
import type { HarnessId } from '#shared/programs/harness'
import { withPathQuoted } from './begun-path.ts'

const root = mkdtempSync(join(tmpdir(), 'commands-'))
const place = { folder: join(root, 'site', 'web'), home: join(root, 'home') }

beforeAll(() => {
  initRepo(join(root, 'main'), { 'web/index.html': '' }).git('worktree', 'add', '-q', join(root, 'site'))
  const plugin = join(root, 'plugin')
  folderAt(root).write({
    'main/.claude/commands/private.md': '',
    'site/.claude/commands/fix.md': '',
    'site/.claude/commands/shop/order.md': '',
    'site/.claude/workflows/release.js': '',
    'site/.claude/skills/audit/SKILL.md': '---\nname: inspect\n---\n',
    'site/.claude/skills/audit/checkout/notes.md': '',
    'home/commands/mine.md': '',
    'home/plugins/installed_plugins.json': JSON.stringify({ plugins: { 'tools@shop': [{ installPath: plugin }] } }),
    'plugin/commands/cart.md': '',
    'plugin/skills/feature/SKILL.md': '',
  })
})
afterAll(() => rmSync(root, { recursive: true }))

test.each<[HarnessId, string, string?]>([
  ['claude', '/logout возвращает 404', '`/logout` возвращает 404'],
  ['claude', ' /login\nотдаёт 500', ' `/login`\nотдаёт 500'],
  ['claude', '/checkout: падает', '`/checkout`: падает'],
  ['claude', '/cart падает', '`/cart` падает'],
  ['claude', '/order падает', '`/order` падает'],
  ['claude', '/model: отдаёт 500', '`/model`: отдаёт 500'],
  ['claude', '/api/users отдаёт 500'],
  ['claude', '/clear'],
  ['claude', '/model opus'],
  ['claude', '/goal resume'],
  ['claude', '/fix 123'],
  ['claude', '/shop:order 123'],
  ['claude', '/release 1.2'],
  ['claude', '/audit вход'],
  ['claude', '/inspect вход'],
  ['claude', '/mine вход'],
  ['claude', '/private вход'],
  ['claude', '/feature корзина'],
  ['claude', '/tools:cart корзина'],
  ['claude', '/mcp__shop__find корзина'],
  ['codex', '/корзина падает', '`/корзина` падает'],
  ['codex', '/srv падает', '`/srv` падает'],
  ['codex', '/review src'],
  ['opencode', '/checkout падает'],
])('in %s "%s" is a task when it begins with a page, and a command otherwise', async (harness, text, task = text) => {
  expect(await withPathQuoted(text, harness, async () => place)).toBe(task)
})
