// Plays the public list of MCP servers and the npm registry that its servers come from.

import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { create } from 'tar'
import { removeFolder } from '../../remove-folder.ts'
import { until } from './application.ts'

const VERSION = '1.2.3'

/** An npm package whose program is this script. */
async function packed(name: string, script: string): Promise<Buffer> {
  const folder = mkdtempSync(join(tmpdir(), 'yelto-package-'))
  try {
    writeFileSync(
      join(folder, 'package.json'),
      JSON.stringify({ name, version: VERSION, type: 'module', bin: 'run.js' }),
    )
    writeFileSync(join(folder, 'run.js'), `#!/usr/bin/env node\n${script}`, { mode: 0o755 })
    const file = join(folder, 'package.tgz')
    await create({ gzip: true, cwd: folder, prefix: 'package', file }, ['package.json', 'run.js'])
    return readFileSync(file)
  } finally {
    removeFolder(folder)
  }
}

/** `scripts`: what each server runs, by its name. All want a secret API_KEY. */
export async function startServerLists(scripts: Readonly<Record<string, string>>) {
  const packages = new Map<string, Buffer>()
  for (const [name, script] of Object.entries(scripts)) packages.set(name, await packed(name, script))

  const rows = [...packages.keys()].map((name) => ({
    server: {
      name: `io.example/${name}`,
      version: VERSION,
      description: `Сервер ${name}`,
      packages: [
        {
          registryType: 'npm',
          identifier: name,
          version: VERSION,
          transport: { type: 'stdio' },
          environmentVariables: [{ name: 'API_KEY', isSecret: true, isRequired: true }],
        },
      ],
    },
    _meta: { 'io.modelcontextprotocol.registry/official': { status: 'active', isLatest: true } },
  }))

  const server = createServer(({ url = '', headers }, response) => {
    const [, name = '', isPackage] = url.split('?', 1)[0]!.split('/')
    const file = packages.get(name)
    if (name === 'v0.1') return void response.end(JSON.stringify({ servers: rows, metadata: {} }))
    if (!file) return void response.writeHead(404).end('{}')
    if (isPackage) return void response.end(file)
    const integrity = `sha512-${createHash('sha512').update(file).digest('base64')}`
    const dist = { tarball: `http://${headers.host}/${name}/package.tgz`, integrity }
    const version = { name, version: VERSION, bin: { [name]: 'run.js' }, dist }
    response.end(JSON.stringify({ name, 'dist-tags': { latest: VERSION }, versions: { [VERSION]: version } }))
  }).listen(0, '127.0.0.1')
  await until('the lists', () => server.listening)
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    env: { YELTO_MCP_REGISTRY: address, YELTO_NPM_REGISTRY: address },
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
