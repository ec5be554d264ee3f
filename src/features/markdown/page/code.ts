/** Code in a preview has the colours of the editor. */
import { colouredLines } from '../../editor/page/colours.ts';
import { editorsExist } from '../../editor/page/editors.ts';
import { languageNamed } from '../../workspace/language.ts';

/** Gives what colours a page, each time that it is made anew: code that was there before has its colours at once. */
export function openColours(): (page: ParentNode) => void {
  let before = new Map<string, string>();
  return (page) => {
    const now = new Map<string, string>();
    for (const block of page.querySelectorAll('.md-code-block')) {
      const code = block.querySelector('code')!;
      const key = block.textContent;
      const show = (html: string) => {
        code.innerHTML = html;
        now.set(key, html);
      };
      const known = before.get(key);
      if (known !== undefined) show(known);
      else void colour(code.textContent, block.firstElementChild!.textContent).then(show);
    }
    before = now;
  };
}

async function colour(code: string, language: string): Promise<string> {
  const { monaco } = await editorsExist;
  return (await colouredLines(monaco, code, languageNamed(language), 4)).join('\n');
}
