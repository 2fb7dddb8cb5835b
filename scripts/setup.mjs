// For the machine's own Node, even one that is too old for the rest of the set-up: that is loaded after the check.
// npm's scripts start it by `npm_node_execpath`: their `node` is ours, which doesn't run before libatomic1 is there.
const OLDEST_NODE = 18

if (Number.parseInt(process.versions.node, 10) < OLDEST_NODE) {
  console.error(
    `Quorlin needs Node ${OLDEST_NODE} or later to start, and this is Node ${process.versions.node}. Install a newer one, for example from https://nodejs.org, then start again.`,
  )
  process.exit(1)
}
import('./setup/goals.mjs').then(({ reach }) => reach(process.argv[2]))
