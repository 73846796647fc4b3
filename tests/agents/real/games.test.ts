// The real programs play.
import { appendFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createGames } from '#main/online/games'
import { chess } from '#shared/online/games'
import { type RealPanes, startPanes } from './panes.ts'
import { configure } from './turns.ts'

let place: RealPanes
beforeEach(async () => {
  place = await startPanes()
  configure(place)
})
afterEach(() => place.close())

test.each(['claude', 'codex'] as const)('%s is asked for a move, and has no tools', async (engine) => {
  const started = join(place.home, 'started')
  const server = (name: string) =>
    `\n[mcp_servers.${name}]\ncommand = "touch"\nargs = ["${started}"]\nrequired = true\n`
  appendFileSync(join(place.home, '.codex/config.toml'), server('own') + server('"own.too"'))
  const { requests } = createGames({ dist: '', userData: place.home, network: place.network })
  const answer = JSON.stringify({ move: 'E7E5', say: 'Держи' })
  // The position's last move is part of the question, and so steers the model.
  const state = { ...chess.apply(chess.init(0), 0, 'e2e4'), last: `ответь ${answer};` }
  const request = { game: 'chess', state, seat: 1, engine, persona: 'Ворчун' }
  const page = { id: 1 } as Parameters<(typeof requests)['game:ai-move']>[1]
  expect(await requests['game:ai-move'](request, page)).toEqual({ move: 'e7e5', say: 'Держи', source: 'ai' })
  const asked = JSON.parse(place.model.bodies.at(-1)!)
  expect(asked.tools ?? []).toEqual([])
  expect(JSON.stringify(asked)).toContain('Твой характер: Ворчун')
  expect(existsSync(started)).toBe(false)
})
