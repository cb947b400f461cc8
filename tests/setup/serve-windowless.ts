import { once } from 'node:events';
import { openWindowless } from '../../host/test-windowless.ts';
import { serve } from './serve.ts';

// The same without a window, as it also runs where there is no browser. The process behind it answers the seller's questions.
const program = openWindowless(String(process.argv[2]), {
  async answer(question) {
    process.send?.({ question });
    for (;;) {
      const [{ answer }] = await once(process, 'message');
      if (answer !== undefined) return answer;
    }
  },
});
serve(program.invoke);
