// YeltoCode writes this file and overwrites changes. OpenCode loads it as a plugin: where YeltoCode gives it folders,
// settings and keys of its own, the commands that its agent runs get the user's environment.
const VARIABLE = 'YELTO_OC_COMMAND_ENV'

function restore(env) {
  const values = JSON.parse(process.env[VARIABLE] || '{}')
  // OpenCode 1.x lays these over its own environment, where only "undefined" takes a variable away.
  for (const [name, value] of Object.entries({ ...values, [VARIABLE]: null })) env[name] = value ?? undefined
}

export default {
  id: 'yelto-commands',
  /** How 1.x loads it. */
  server: async () => ({ 'shell.env': async (_command, { env }) => restore(env) }),
  /** How 2.x loads it. */
  async setup({ shell }) {
    await shell.hook('create.before', ({ env }) => restore(env))
  },
}
