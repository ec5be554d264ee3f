/**
 * The small words on which a prompt turns, without accents and apostrophes; like languages stand together. "*" stands
 * for any letters, and "@" for the name of a file.
 */
export const WORDS = {
  /** Says no: the agent is not to do the `work` that follows, or else not to see the file that is named. */
  not: `
    no * @, no * * @, no *ing, no need, no quiero, no debe, non deve, dont, do not, never, must not, mustnt, should not, shouldnt, may not, not to,
    not allowed, rather you, you cant, you cannot, cant be, cannot be, nothing, nobody, without, w o, avoid*, refrain*, stop,
    skip, ignore, exclude, forget, nie, niemals, niemand*, ohne, nooit, zonder, pas, rien, jamais, aucun*, sans, ne, ni, nada, nunca,
    sin, nao, sem, non * @, non * * @, niente, senza, evit*, interdi*, prohib*, proib*, nic, niczego, bez, не, ничего, никогда, без,
    нельзя, mat, bina, मत, बिना, *okuma, *kullanma*, *bakma, *acma, *gonderme, 不要, 别, 勿, 不能, 不准, لا, ولا, بدون, دون, אל, ואל,
    לא, ולא, בלי`,
  /** The same, also where the verb comes first. */
  behind: `
    nicht, nichts, nix, kein*, niet, niets, niks, geen, нельзя, ないで, ずに, 지 마, 지마, 지 말, 말고, 안 돼, 없이`,
  /** Says by itself that something is to stay as it is. */
  keep: `
    not the, not in @, not with @, not @, not yet, all but, except, apart from, besides, everything but, hands off,
    fingers off, off limits, alone, untouched, as is, as it is, as they are, the way it, how it is, isnt chang*, isnt to be,
    stay the, remain, remains, stay* out, stay* away, must stay, should stay, @ stay*, leave the, leave my, leave it, leave @,
    keep @, forget about, leave out, excluded, locked, no new file*, @ read only, forbidden, belongs to, can wait, my ok, ask me, hold on,
    wait with, wait until, before we, before you chang*, before you touch, before you writ*, before you start, change nothing,
    finger weg, finger von, in ruhe, so lassen, bleiben wie, so bleiben, unverandert, tabu, außer, bis auf, ausgenommen, @ bleibt, lass @,
    bevor du, behalve, met rust, laat @, blijf van, voordat je, sauf, laisse, tel quel, avant de chang*, excepto, salvo, menos,
    deja @, dejal*, tal cual, exceto, deixa, tranne, lascia*, zostaw, oprocz, poza, zanim, bez zmian, оставь, кроме, *dokunma*,
    *degistirme*, *degisme*, *silme*, *karısma*, haric, kalsın, chhod*, siwa*, 除了, 保持, 保留, 之前, 以外, 除いて, そのまま, する前に, 빼고, 제외, 외에,
    금지, 그대로, اترك, واترك, ما عدا, إلا, חוץ, השאר*`,
  /** Is done to files. A part of a sentence that begins with it is an order, whatever else is asked. */
  work: `
    touch*, chang*, edit*, modify*, writ*, overwrite, rewrite, creat*, add, fix, repair, solve, build, make, mess,
    update, improve, implement, apply, resolve, cod*, files, anything, ander*, geander*, anfass*, angefass*, fass, ruhr,
    schreib*, bearbeit*, mach, machen, erstell*, beheb*, reparier*, erganz*, komen, kom, verander*, uberschreib*, wijzig*,
    aanpassen, schrijf, maak, modifi*, ecri*, cree*, ajoute, corrige, fais, toc*, toqu*, cambi*, hag*, escrib*, crea, arregla,
    agrega, mex*, mud*, alter*, escrev*, faca, cria, arruma, tocc*, scriv*, fare, aggiungi, rusz*, zmien*, dotyk*, tyka*, edyt*,
    pisz, rob, трог*, меня*, измен*, пиш*, делаи*, исправь, добавь, chhe*, chhu*, badal*, badl*, lagana, छु*, बदल*, 动, 改, 碰, 写,
    触, 変更, 変え, 修正, 編集, 書, 건드리, 바꾸, 수정, 고치, 변경, 손대, *غير*, *تغي*, *عدل*, *تعديل*, *لمس*, *نشئ*, *תיגע*, *תגע*, *תשנ*, *לשנות*,
    *ליצור*`,
  /** Takes something away, or another comes in its place; it counts as `work`, too. */
  remove: `
    delet*, remove, rename, get rid, drop, clean up, tidy, dont need, lets use, losch*, supprim*, borr*, apag*, cancell*, usun*,
    удал*, 删, 消, 삭제, *حذف*, *תמחק*`,
  /** Says that the agent is not to see a text. */
  secret: `
    private, secret*, personal data, classified, sensiti*, only for m*, confiden*, none of your, geheim, vertraulich, privat, vertrouwelijk, prive, privado,
    riservat*, poufn*, конфиденц*, gizli, 机密, 保密, 機密, 기밀, سري, סודי`,
  /** Is done to a text by whoever looks at it. */
  read: `
    read, reading, look, looking, peek*, open, opening, see, send, share, leave, lies, lesen, schau*, anseh*, anschau*, guck*, hochladen, lees, lezen,
    kijk*, lis, lire, leas, leer, mires, leia, leggere, legga, czyta*, patrz, чита*, смотр*, 看, 读, 読, 見, 읽, 보지, 보면`,
  /** Rules out all else. */
  only: `
    only, just @, just the, just in, leave the rest, nothing else, nothing but, anything except, any * except,
    any * other than, change files other than, yourself to, nur, ausschlie*lich, alleen, enkel, seulement, uniquement, juste,
    solo, soltanto, solamente, unicamente, nada mas, so o, so no @, apenas, tylko, wyłacznie, только, исключительно, sadece,
    yalnız*, sirf, bas @, 只, 仅, だけ, のみ, @ 만, فقط, רק`,
  /** So does a "no" to these. */
  rest: `
    else, rest*, other, others, sonst, anderes, reste, dautre*, demas, altro, anders, больше, baska*, baaki, 其他, 他は, 나머지,
    الباقي`,
  /** Begins what wants an answer, a talk or a command. */
  asks: `
    what*, how, who, which, where, is, are, does, did, should i, should we, do i, do we, describe, review, analy*, compare, suggest,
    summari*, list, show me, tell me, just tell, give me your, run, start the, execute, npm, git, was, wie, wer,
    wo, welche*, zeig mir, sag mir, vergleich*, beschreib*, fuhr*, starte, wat, hoe, vertel, que, quest, cest quoi, quel*,
    comment, qui, a quoi, dis moi, resume, lance, como, cual*, quien, donde, a que, para que, dime, ejecuta, o que, qual, quem,
    cosa, a cosa, che, chi, co, jak, do czego, что, как, кто, для чего, запусти, شغل, ما, מה, מי`,
  /** Wants that wherever it stands. */
  why: `
    why, expla*, let me know, tell me if, find out, the plan, to know, to learn, understand, do you think, warum, wieso, wozu, erklar*, besprechen,
    ausfuhren, waarom, leg uit, pourquoi, expliqu*, por que, explic*, perche, spieg*, dlaczego, wyjasni*, почему, объясн*,
    neden, ne yap*, ne ise, acıkla*, kya, kyu*, kis, samjha*, क्या, 是什么, 干什么, 做什么, 为什么, 怎么, 解释, 有什么, 何を, 何の, なぜ, 説明, 教えて, ますか,
    ですか, レビュー, 要約, 意見, 왜, 뭐, 설명, لماذا, ماذا, اشرح, למה, הסבר*, תסביר*`,
  /** Says nothing here: "can you fix it?" is no question, and "don't forget it" no ban. */
  idle: `
    can you, can u, could you, could u, would you, will you, can we, could we, why dont you, please, pls, dont forget,
    dont break, i dont know, no idea, i dont get, i dont see, i do not see, i dont understand, i dont like, not be able to, works except,
    i can only, only when, only if, only after, only works, only shows, only opens, only appears, only accepts, only updates,
    only loads, only has, only happens, kannst du, konntest du, konnen sie, konnten sie, bitte, nicht vergessen, kun je, peux tu, tu peux, pouvez vous, puedes, me ayudas, voce pode, puoi,
    mozesz, можешь, くれる, 주세요, תוכל`,
  /** Begins a new part of a sentence, as punctuation does. */
  but: `
    but, and don*, and do not, and never, without, w/o, except, not the, aber, sondern, ohne, außer, mais, sans, sauf, pero, sin, salvo, mas, sem, ma, senza,
    tranne, maar, zonder, behalve, ale, bez, но, без, кроме, lekin`,
  /** Begins what goes on with the work before. */
  on: `
    yes, ok, okay, sure, continue, go on, go ahead, proceed, do it, again, try again, retry, next, phase, implement phase, ja, weiter, oui, vas y, si,
    dale, sigue, sim, tak, да, продолжаи, evet, devam, haan, 继续, 好, はい, 続けて, 네, 계속, نعم, כן`,
  /** Begins what is only said to be polite. */
  talk: `
    hi, hey, hello, thanks, thank you, thx, great, perfect, nice, cool, looks good, lgtm, good, hallo, danke, super, salut,
    bonjour, merci, hola, gracias, obrigad*, ciao, grazie, bedankt, dzieki, czesc, привет, спасибо, merhaba, namaste, 你好, 谢谢,
    ありがとう, 안녕, شكرا, שלום`,
};
