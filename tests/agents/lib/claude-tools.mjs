// `claude mcp …` and `claude plugin …`: what they write and say.
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fail, flagValue } from './agent.mjs'

const home = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')
const userConfig = process.env.CLAUDE_CONFIG_DIR ? join(home, '.claude.json') : join(homedir(), '.claude.json')

const read = (path) => (existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {})
function change(path, revise) {
  const value = read(path)
  revise(value)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, JSON.stringify(value, null, 2))
}

function mcp([action, name, json], scope) {
  const isProject = scope === 'project'
  const path = isProject ? join(process.cwd(), '.mcp.json') : userConfig
  const servers = read(path).mcpServers ?? {}
  if (action === 'add-json') {
    if (/[^\w-]/.test(name))
      fail(`Invalid name ${name}. Names can only contain letters, numbers, hyphens, and underscores.`)
    if (name in servers) fail(`MCP server ${name} already exists in ${isProject ? '.mcp.json' : 'user config'}`)
    const server = JSON.parse(json)
    if (server.command) server.args ??= []
    change(path, (config) => {
      config.mcpServers = { ...config.mcpServers, [name]: server }
    })
    console.log(`Added ${server.type ?? 'stdio'} MCP server ${name} to ${scope} config`)
  } else if (action === 'remove' && scope === 'local') {
    const here = () => read(userConfig).projects?.[process.cwd()]?.mcpServers ?? {}
    if (!(name in here())) fail(`No project-local MCP server found with name: ${name}`)
    change(userConfig, (config) => delete config.projects[process.cwd()].mcpServers[name])
    console.log(`Removed MCP server "${name}" from local config`)
  } else if (action === 'remove') {
    if (!(name in servers)) fail(`No MCP server named "${name}" in ${isProject ? '.mcp.json' : 'user scope'}`)
    change(path, (config) => delete config.mcpServers[name])
    console.log(`Removed MCP server ${name} from ${scope} config\nFile modified: ${path}`)
  }
}

const marketplaces = join(home, 'plugins/known_marketplaces.json')
const installed = join(home, 'plugins/installed_plugins.json')
const isSame = (a, b) => a.id === b.id && a.scope === b.scope && a.projectPath === b.projectPath

async function addMarketplace(source) {
  process.stdout.write('Adding marketplace…')
  const text = /^https?:/.test(source)
    ? await fetch(source).then(
        (response) => response.text(),
        () => fail(`✘ Failed to add marketplace: Could not connect to ${source}.`),
      )
    : readFileSync(source, 'utf8')
  const { name, plugins } = JSON.parse(text)
  const known = name in read(marketplaces)
  change(marketplaces, (all) => {
    all[name] = plugins.map((plugin) => plugin.name)
  })
  console.log(known ? `✔ Marketplace '${name}' already on disk` : `✔ Successfully added marketplace: ${name}`)
}

function plugin([action, id], scope) {
  if (action === 'list') return console.log(JSON.stringify(read(installed).plugins ?? [], null, 2))
  const [name, marketplace] = id.split('@')
  const entry = { id, scope, enabled: true, ...(scope !== 'user' && { projectPath: process.cwd() }) }
  const file = scope === 'local' ? 'settings.local.json' : 'settings.json'
  const settings = join(scope === 'user' ? home : join(process.cwd(), '.claude'), file)
  const others = (read(installed).plugins ?? []).filter((other) => !isSame(other, entry))
  if (action === 'install') {
    console.log(`Installing plugin "${id}"...`)
    const offered = read(marketplaces)[marketplace]
    if (!offered?.includes(name)) {
      const why = offered ? '' : ' No marketplace by that name has been added.'
      fail(`✘ Failed to install plugin "${id}": Plugin "${name}" not found in marketplace "${marketplace}".${why}`)
    }
    // A plugin that is fetched for ever, by a program of its own.
    if (name === 'slow') return spawn('sleep', ['600'], { stdio: 'inherit' })
    change(installed, (all) => Object.assign(all, { plugins: [...others, entry] }))
    change(settings, (all) => Object.assign(all, { enabledPlugins: { ...all.enabledPlugins, [id]: true } }))
    console.log(`✔ Successfully installed plugin: ${id} (scope: ${scope})`)
  } else if (action === 'uninstall') {
    if (others.length === (read(installed).plugins ?? []).length) {
      fail(`✘ Failed to uninstall plugin "${id}": Plugin "${id}" not found in installed plugins`)
    }
    change(installed, (all) => Object.assign(all, { plugins: others }))
    change(settings, (all) => delete all.enabledPlugins?.[id])
    console.log(`✔ Successfully uninstalled plugin: ${name} (scope: ${scope})`)
  }
}

export async function runTools([command, ...args]) {
  const scope = flagValue(args, '-s', '--scope') ?? 'user'
  if (command === 'mcp') mcp(args, scope)
  else if (args[0] === 'marketplace') await addMarketplace(args[2])
  else plugin(args, scope)
}
