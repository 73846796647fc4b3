import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { folderAt } from '#main/base/git/testing'
import type { HarnessId } from '#shared/programs/harness'
import { CTRL_ENTER, ownSendKeys, withEnter } from './send-key.ts'

const ALT_ENTER = '\x1b\r'
const chat = (bindings: object) => JSON.stringify({ bindings: [{ context: 'Chat', bindings }] })
const send = 'chat:submit'

test.each<[HarnessId, file: string, text: string, keys: string[]]>([
  ['claude', 'keybindings.json', chat({ 'ctrl+enter': send, 'ctrl+s': 'chat:stash' }), []],
  ['claude', 'keybindings.json', chat({ enter: 'chat:newline', 'meta+enter': send }), [ALT_ENTER, CTRL_ENTER]],
  ['claude', 'keybindings.json', chat({ enter: 'chat:newline' }), [CTRL_ENTER]],
  ['claude', 'keybindings.json', '{ "bindings": [', []],
  ['codex', 'config.toml', 'model = "gpt-6-sol"', []],
  ['codex', 'config.toml', '[tui.keymap.composer]\nsubmit = "ctrl-enter"', [CTRL_ENTER]],
  ['codex', 'config.toml', '[tui.keymap.composer]\nsubmit = ["alt-enter", "enter"]', []],
  ['opencode', 'tui.json', '{ "keybinds": { "input_newline": "ctrl+return" } }', []],
  ['opencode', 'tui.jsonc', '{ "keybinds": { "input_submit": "<leader>s,ctrl+return" } } // mine', [CTRL_ENTER]],
  ['opencode', 'none', '', []],
])('%s with %s %s', (harness, file, text, keys) => {
  const folder = mkdtempSync(join(tmpdir(), 'keys-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  folderAt(folder).write({ [file]: text })
  const env = { CLAUDE_CONFIG_DIR: folder, CODEX_HOME: folder, OPENCODE_CONFIG_DIR: folder }
  expect(ownSendKeys(harness, env)).toEqual(keys)
  expect(ownSendKeys(harness, env, '/clear')).toEqual(harness === 'claude' ? keys : [])
})

test.each([
  ['\x1b\r', [ALT_ENTER], '\r'],
  [CTRL_ENTER, [ALT_ENTER, CTRL_ENTER], '\r'],
  ['\x1b\r', [], '\x1b\r'],
  ['\x1b\r', [CTRL_ENTER], '\x1b\r'],
])('%j means to a program whose user sends by %j: %j', (keys, own, meaning) => {
  expect(withEnter(keys, () => own)).toBe(meaning)
})
