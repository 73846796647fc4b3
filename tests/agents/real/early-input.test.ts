import { vi } from 'vitest'
import { earlyInputCases } from '../early-input.ts'
import { createRealUser } from './application.ts'

vi.setConfig({ testTimeout: 900_000 })

const { user, prepare } = createRealUser()
let home = ''
let prepared: Awaited<ReturnType<typeof prepare>> | undefined

earlyInputCases({
  user,
  async start() {
    // The second start is that of the same user.
    if (!prepared || home !== user.agents.home) {
      prepared = await prepare()
      home = user.agents.home
      const local = { npm: '@ai-sdk/openai-compatible', options: { baseURL: prepared.model.url, apiKey: 'none' } }
      const provider = { local: { ...local, models: { first: {} } } }
      user.write('.config/opencode/opencode.json', { autoupdate: false, model: 'local/first', provider })
    }
    return prepared.start({ OPENCODE_DISABLE_MODELS_FETCH: '1' })
  },
  isSent(answer) {
    const prompt = new RegExp(`ответь ${answer}(?!\\d)`)
    return prepared?.model.requests.some(({ prompts }) => prompt.test(prompts.at(-1) ?? '')) ?? false
  },
})
