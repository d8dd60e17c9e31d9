const ROUTER_MS = 100;
const PATIENT_MS = 3000;

/**
 * Makes the router wait up to three seconds for the browser to go back. By default it waits only
 * 100 ms. If a slow browser answers later, the router mistakes that for the user's own step, and
 * opens a page that was just left.
 */
module.exports = ({ types }) => ({
  visitor: {
    Program(program) {
      let isFound = false;
      program.traverse({
        CallExpression({ node }) {
          const delay = node.arguments[1];
          if (!types.isIdentifier(node.callee, { name: 'setTimeout' })) return;
          if (!types.isNumericLiteral(delay, { value: ROUTER_MS })) return;
          node.arguments[1] = types.numericLiteral(PATIENT_MS);
          isFound = true;
        },
      });
      if (!isFound) throw program.buildCodeFrameError('The history of the router has changed.');
    },
  },
});
