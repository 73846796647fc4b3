import { vi } from 'vitest'
import { earlyInputCases } from '../early-input.ts'
import { createRealUser } from './application.ts'

vi.setConfig({ testTimeout: 900_000 })

const { user, prepare } = createRealUser()
let start: Awaited<ReturnType<typeof prepare>>['start'] | undefined
let home = ''

earlyInputCases(user, async () => {
  // The second start is that of the same user.
  if (!start || home !== user.agents.home) {
    const prepared = await prepare()
    home = user.agents.home
    start = prepared.start
    const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: prepared.model.url, apiKey: 'none' } }
    const provider = { local: { ...local, models: { first: {} } } }
    user.write('.config/opencode/opencode.json', { autoupdate: false, model: 'local/first', provider })
  }
  return start({ OPENCODE_DISABLE_MODELS_FETCH: '1' })
})
