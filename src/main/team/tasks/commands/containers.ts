const OPTIONS = String.raw`(?:\s+-\S+(?:\s+[^-\s]\S*)?)*`
/** They speak to the server in their container, and run none of the project's code. */
const CLIENTS = String.raw`(?:psql|pg_\w+|createdb|dropdb|mysql(?:admin)?|mariadb(?:-admin)?|mongo(?:sh)?|redis-cli|sqlcmd)`

/** Also with `compose` and with options before the command. */
const ofDocker = (command: string) =>
  new RegExp(String.raw`\b(?:docker|podman)(?:-compose|\s+compose|\s+container)?${OPTIONS}\s+${command}`)

const NO_CLIENT = String.raw`(?!${OPTIONS}\s+\S+\s+(?:\S*/)?${CLIENTS}(?![\w-]))\s`
const ENTERS = [
  ofDocker(`exec${NO_CLIENT}`),
  // Laravel's Sail runs all its commands but these in the container.
  new RegExp(String.raw`\bbin/sail\s+(?!(?:up|down|build|run|${CLIENTS})(?![\w-]))\w`),
]
/** With `-f` the user says himself what is run. Else `up` is often for a database beside the tests. */
const COMPOSES = new RegExp(
  String.raw`\b(?:docker|podman)(?:-compose|\s+compose)(?!${OPTIONS}\s+(?:-f|--file)\b)${OPTIONS}\s+(?:run${NO_CLIENT}|up\s[^|;&\n]*--build)`,
)
const STARTS = [
  ofDocker(String.raw`(?:up\b|run\s[^|;&\n]*(?<=\s)(?:-\w*d\w*|--detach)\s)`),
  /\b(?:make|just|task|sail)\s+up\b/,
]

/**
 * Whether some command runs in a container that ran before the check. The user's own has his main folder mounted, so that tests in
 * it pass whatever the task has changed.
 */
export const enterOldContainer = (commands: readonly string[]): boolean =>
  commands.some((command) => ENTERS.some((enters) => enters.test(command))) &&
  !commands.some((command) => STARTS.some((start) => start.test(command)))

/** Whether some command runs code as the project's Compose file has it, wherever Compose finds that. */
export const runByCompose = (commands: readonly string[]): boolean => commands.some((command) => COMPOSES.test(command))
