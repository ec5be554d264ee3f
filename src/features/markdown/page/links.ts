/** Where the addresses in a Markdown file lead, and the way there from the text: Ctrl and a click. */
import { decoded } from '../../../text.ts';
import { whenEditorsExist } from '../../editor/page/editors.ts';
import { documentOf } from '../../editor/page/models.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';

export const FOLDER = 'folder';
/** The path of a file in the open folder as that of an address, so that others can be read relative to it. */
export const addressIn = (root: string, path: string): string =>
  `http://${FOLDER}/${relativePath(root, path).split('/').map(encodeURIComponent).join('/')}`;
export const pathOf = ({ pathname }: Pick<URL, 'pathname'>): string => `${folder.peek()}${decoded(pathname)}`;

const LINK = /(?<=\]\()[^()\s]+(?=[^()]*\))/g;
/** In characters; of a longer text the component would ask at every pause. */
const MOST_READ = 1_000_000;

/** What begins with "https:" the component finds itself. */
export function leadFromText(): void {
  whenEditorsExist(({ monaco }) => {
    monaco.languages.registerLinkProvider('markdown', {
      provideLinks(model) {
        const document = documentOf(model);
        if (!document || model.getValueLength() > MOST_READ) return { links: [] };
        const base = addressIn(folder.peek(), document.path);
        const links = [...model.getValue().matchAll(LINK)].flatMap(({ 0: address, index }) => {
          const target = URL.canParse(address, base) ? new URL(address, base) : undefined;
          if (target?.host !== FOLDER || address.startsWith('#')) return [];
          const range = monaco.Range.fromPositions(
            model.getPositionAt(index),
            model.getPositionAt(index + address.length),
          );
          return { range, url: monaco.Uri.file(pathOf(target)) };
        });
        return { links };
      },
    });
  });
}
