import { cleanupInstanceJson, type LoopbackCall, startLoopbackService, writeInstanceJson } from '#main/base/platform'
import { textOrEmpty } from '#shared/base'
import { TOOLS } from './tools.ts'

const INSTANCE_FILE = 'mcp.json'
const PORT = 51790
const MAX_BODY_BYTES = 4_000_000

const LISTED = TOOLS.map(({ name, path, description, input }) => ({ name, method: 'POST', path, description, input }))

type InProject = <T>(root: string, job: () => Promise<T>) => Promise<T>

async function answer({ method, path, body }: LoopbackCall, inProject: InProject) {
  if (method === 'GET' && path === '/tools') return { status: 200, value: { app: 'yeltocode-memory', tools: LISTED } }
  const tool = method === 'POST' && TOOLS.find((each) => each.path === path)
  if (!tool) return { status: 404, value: { error: `не найдено: ${method} ${path}` } }
  const root = textOrEmpty(body.root)
  if (!root.trim()) throw new Error('Нужен непустой root (путь к папке проекта)')
  return { status: 200, value: await inProject(root, () => tool.run(root, body)) }
}

/** Serves the notes of all projects to agent programs; answers what stops it. */
export async function startMemoryServer(inProject: InProject): Promise<() => void> {
  const { port, token, stop } = await startLoopbackService({
    port: PORT,
    maxBodyBytes: MAX_BODY_BYTES,
    answer: (call) => answer(call, inProject),
  })
  writeInstanceJson(INSTANCE_FILE, {
    port,
    token,
    url: `http://127.0.0.1:${port}`,
    tools: LISTED.map(({ name, method, path }) => ({ name, method, path })),
    startedAt: Date.now(),
  })
  return () => {
    cleanupInstanceJson(INSTANCE_FILE)
    stop()
  }
}
