/**
 * By `killall node` or `pkill -f node` people and agents free a busy port, and mean their own servers. What follows the name
 * stays as it was: by the path the next start sees whose files are still in use. Windows would name its console so.
 */
export function takeOwnName(): void {
  if (process.platform === 'linux') process.title = ['YeltoCode', ...process.argv.slice(1)].join(' ')
}
