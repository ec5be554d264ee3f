/**
 * The small words on which a prompt turns, in the languages that most people write. A line holds phrases of one kind,
 * parted by commas, without accents and apostrophes; "*" stands for any letters, "(a|b)" for one of them.
 *
 *   no      rules out what the same part of a sentence speaks of; with "@", only beside a file's name
 *   dont    forbids what is done to the file that is named next: unless that is a change ("touch"), the agent is not to see it
 *   hide    says the same in other ways
 *   see     is done to a text by whoever reads it, and not by a program
 *   only    rules out all else
 *   rest    makes a "no" one to all else
 *   fault   says "not" of what fails, or of what must not be forgotten; with "~", only where no file is named
 *   asks    begins what wants an answer or a talk instead of work on files; after "…", anywhere
 *   runs    begins a prompt that wants a command before all else; after "…", anywhere in its first part
 *   may     makes a request of a question
 *   order   asks for work beside that
 *   on      goes on with what was said before
 *   touch   speaks of a change of files, and not of what a program does
 *   work    speaks of the agent's work as a whole; with a "no", nothing is to be done yet, or not all of it
 *   wait    holds the agent's work back until the person has seen or said more
 *   back    speaks of what was said just before; with a "no", it rules that out
 *   talk    begins what is only said to be polite; after "…", anywhere
 */
export const WORDS = `
en no    not, (is|are|was|does|did|has|wo|ca|should|must|need)nt, dont, never, without, except, leave, alone, untouched, ignore, besides, apart from, forget about, (everything|all) but, stop *ing, hands off, hold off
en no    off limits, can wait(?= $), ill (* ){1,5}myself, no (new|separate|extra|more|other|change*|edit*|file*|code), stay away, (as|how) (it|they) (is|are|was), @(?<=^ )no, @no(?= $), @nobody, @none, @keep, @stay*, @remain*, @off limits, @careful, @cannot, @refrain*, @avoid*, @skip*, @forbidden, @belongs, @confidential
en hide  none of your *, leave (the |my |file ){0,2}@*(?= (alone|out|aside|$)), (?<=@* )alone, (keep|stay*) (* ){0,4}(private|secret|local|here|(?<=@* )out|away|to (yourself|me)|on (this|my) *), hands off, off limits, (forget|forget about|skip) (the )?@*, confidential, (is|are|its) ((top|very) )?(private|secret|sensitive), (cant|cannot|not allowed to) (share|give|show you), (without|except|apart from|not) (at |in |with |from |the )?@*(?= $)
en only  only, nothing (but|else), (limit|restrict) *, just (in|edit|change|fix) *, leave (the rest|(everything|all) else|all other*)
en fault ((is|are|does|did|wo|ca)|(?!(please|and|but|so|then|also) )* do)(nt| not) (work|load|open|show(?! you)|run|start|compile|display|appear|update|respond)*, (is|are|was|were)(nt| not) (read|found), never (open|read|load)s, (dont|without) (forget|worry|bother|break)*
en fault why (is|does|do) (* ){1,9}not, not (found|possible|sure|only|be able), if not, (is|are|has|have) no, ~never *s, ~leave (some|more|enough|room|space), ~only (after|when|if), ~limit the
en fault ~(is|are|was|were|does|did|has|have|had|could|wo|ca)(nt| not), ~(i|we|they) dont (like|see|need|know|have|get), ~*s dont *, ~not *ing
en asks  what*, how*, who, whos, which, where, … why, … explain, describe, summari*, review, compare, suggest, discuss, list, analy*, show (me|us)
en asks  is, are, does, did, should (i|we), do (i|we|you), … (understand|to know|talk about|discuss)
en asks  (just |first |)tell me, … tell me (if|why|how), find out, let me know, give me your, lets (plan|talk|think)
en asks  (have|take) a look at (this|the|my) (repo*|project|code*), read (the |)(readme|issue), go through, audit, any (bug|problem|error)*, anything suspicious
en asks  … (not|dont|never|without) (?!read|open|look|send)(|* |* * )(anything(?! else)|any (file|code|change)*|code), … no (code|changes), (change|touch|edit) nothing
en runs  run, execute, start the, (npm|npx|yarn|git)(?! (* ){0,3}(fails|crashes|gives|throws|breaks))
en may   (can|could|would|will|why dont) (you|u|we), please, pls
de no    nicht, nichts, nix, kein*, ohne, außer, bis auf, lass, lasst, so lassen, in ruhe lassen, (finger|hande) weg, kann warten(?= $), niemals, nie, @bleib*, @niemand, @unverandert, @tabu, @lassen, @ausgenommen, @gehort, @vertraulich*
de hide  (sieh|schau*) (* ){0,2}nicht, vertraulich*, geheim*, lass* (die )?@* (weg|raus|in ruhe), bleibt (hier|privat|lokal|bei mir), nicht (* ){0,4}(an|in) (die|eine) (ki|cloud), dir nicht, ist (privat|sensibel), geht (dich|niemanden) *, vergiss @*, finger weg, (ohne|außer|nicht) (die |der |das )?@*(?= $), außen vor, auf keinen fall
de only  nur, (lass|lasse) (den rest|alles andere), ausschließlich, sonst nichts
de fault ~(warum|wieso|weshalb) (* ){1,9}(nicht|kein*), nicht (gelesen|gefunden|geladen), laufen lassen, lass (* ){1,4}laufen, (lasst|lassen) sich nicht, (vergiss|vergessen sie) nicht, nicht (vergessen|nur)
de fault (geht|gehen|funktionier*|klapp*|ladt|offnet|startet|lauft|stimm*|passt|passen|gefallt|mag) ((?!und|soll|darf)[^ ]+ ){0,6}nicht
de fault ~(kann|konnen) (* ){1,3}nicht, ~(*t|kann|sind|sich|wird) (nichts?|kein*), ~(?<!(soll|darf) )nichts? (mehr|richtig|auf|*t), ~ohne *en
de asks  was, wie, wer, wo, welche*, … (warum|wieso|weshalb|wozu|erklar*|besprechen|reden), beschreib*, zeig mir, sag mir, vergleich*
de runs  fuhr*, starte, (* ){1,3}laufen lassen, lass (* ){1,4}laufen
de may   (kannst|konntest|wurdest|magst) du, (konnen|konnten|wurden) (sie|wir), bitte
fr no    pas(?! (het|een) ), sans, sauf, rien, jamais, aucun*, laisse*, excepte, hormis, @reste*, @touche*, @garde*, @evite*, @interdi*
fr only  seulement, uniquement, juste, ne * que, rien dautre
fr fault (n|s|ne |se )?(march|fonctionn|ouvr|charg|affich|repond|appara|compil|demarr|est|sont|peu|voi|trouv|va)* (pas|plus|rien), oublie* pas
fr asks  que, quest ce, quel*, comment, qui, ou, a quoi, … (pourquoi|explique*|discut*), montre moi, dis moi, compare*, resume*
fr runs  lance*, execute*
fr may   (peux|pourrais|veux) tu, tu (peux|pourrais), (pouvez|pourriez) vous, vous (pouvez|pourriez), sil (te|vous) plait, svp, stp
es no    no (toc|toqu|cambi|modifi|edit|borr|hag|escrib|elimin|quit|met)*, no (el|la|los|las), sin, excepto, salvo, menos, deja, dejes, dejas, dejal*, no quiero (archivos|ficheros), dejel*, jamas, nunca, nada
es no    @ni, @queda*, @tal cual, @evit*, @prohib*
es only  solo, solamente, unicamente, nada mas
es fault no (olvid|funciona|abre|carga|aparec|puedes|arranca)*, no pasa nada, ~no (se|me|hay|esta|es|va) *, ~sin (querer|embargo|*s)
es asks  que, como, cual*, quien, donde, (para|a) que, … (por que|porque|explic*|hablemos|hablar), muestrame, dime, compara, resume
es runs  ejecuta, corre
es may   (puedes|podrias|podes|puede|podemos|me ayudas), por favor, porfa*
pt no    nao, sem, exceto, menos, deixa (* |* * |)(em paz|quiet*|como|assim|igual|fora), nunca, nada, jamais, @fica*, @mant*, @evit*, @proibi*
pt only  so (o|os|no|na|em), somente, apenas
pt fault nao (funcion|abre|abri|carreg|aparec|est|consig|da|tem|salv|mostr|envi|respond|ach|vai|entr|esque|e )*
pt asks  o que, como, qual, quem, onde, para que, … (por ?que|explic*|conversar), me (mostra|diz|fala), compar*, resum*
pt runs  rod(a|e), execut*
pt may   (pode|poderia|consegue|podemos), da pra, tem como, por favor, pfv
it no    non, giu le mani, senza, tranne, eccetto, lascia, mai, niente, nulla, @resta*, @rimane*, @evit*, @vietat*
it only  solo, soltanto, solamente
it fault ~non (si|mi|va|e) *, non (ce|riesc|funzion|apre|apro|caric|appar|trov|salv|mostr|rispond|part|ved|compil|dimentic)*
it asks  che, cosa, a cosa, come, quale, chi, dove, … (perche|spieg*|parl(iamone|arne)), mostrami, dimmi, confronta
it runs  esegui, lancia, avvia
it may   (puoi|potresti|puo|potete|possiamo), per favore, per piacere
nl no    niet, niks, niets, geen, zonder, behalve, laat, blijf, nooit
nl hide  kijk* niet
nl only  alleen, enkel, slechts, uitsluitend
nl fault niet (vergeten|goed), vergeet niet, ~(*t|*en|zie|kan|is) (het |ik |zich )?niet, ~niet meer
nl asks  wat, hoe, wie, welke, waar, … (waarom|leg * uit|leg uit|uitleg*|overleggen|praten), vertel, laat * zien, vergelijk
nl runs  voer, draai, start de
nl may   (kun|kan|wil|zou) (je|jij|u), kunt u, alsjeblieft, aub, graag
pl no    nie, bez, oprocz, poza, zostaw, nigdy, nic
pl fault nie (dział|otwiera(?!j)|ładuj|wida|zapis|pokazuj|mozna|ma|jest|da|mog|uruch|odpowiad|wyswietl|zapomn|reaguj)*, nic nie (?!rob |pisz |zmien|rusz)*, ~sie nie *
pl asks  co, jak, kto, ktory, gdzie, … (dlaczego|czemu|czego|wyjasni*|wytłumacz*|porozmawia*), pokaz mi, powiedz, porownaj
pl runs  uruchom
pl may   mozesz, mozna, moglbys, mogłbys, mogłabys, prosze
ru no    не, без, кроме, оставь, никогда, ничего, нельзя, исключая
ru fault не (работа|открыва(?!и)|загружа|запуска|забудь)*, ~не (*т|*тся|*л|*ла|*ло|*ли|могу|вижу), ~ничего не *т
ru asks  что, как, кто, какои, какие, где, … (почему|зачем|чего|объясни*|обсуд*|поговорим), покажи, расскажи, сравни
ru runs  запусти
ru may   (можешь|можете|можно|сможешь), (мог|могла|могли) бы, пожалуиста
tr no    *(dokun|degistir|ell|sil|yaz|yap|boz|karıs|oyna)m(a|e|ayın|eyin), haric, dısında, olmadan, degil, *m(a|e)den, bırak, @kalsın, @sakın
tr hide  *(okuma|gonderme|acma|bakma|paylasma)(yın|yin|), gizli*, (?<=@* (dosyas* )?)(haric|kullanma*)
tr asks  … (neden|nicin|niye|ne (yap|demek|zaman|ise|anlam)*|nasıl|hangi|kim|nerede|acıkla*|anlat*|konusalım)
tr runs  * (calıstır|baslat)
tr may   *(mısın|misin|musun|mısınız|misiniz|musunuz|sunuz), lutfen
hi no    mat, bina, chhod*, siwa*, alawa, na (karo|karna|chhuo|badlo), मत, बिना, छोड़*, सिवा*, अलावा, @nahi*, @नहीं
hi hide  mat (padh|bhej|dekh|khol)*, मत (पढ़|भेज|देख|खोल)*
hi fault mat bhool*, मत भूल*, nahi* (kar raha|chal|khul|ho raha)*
hi asks  … (kya|kyu|kyun|kyon|kaise|kaun|kahan|kis|samjha*|batao|क्या|क्यों|कैसे|कौन|कहाँ|समझा*|बताओ)
hi may   (sakte|sakta|sakti|doge|karoge|please|plz|kripya|सकते|सकती|सकता|कृपया)
zh no    不要, 别动, 别改, 别碰, 别删, 别写, 别用, 勿, 除了, 以外, 不用, 不准, 不许, 不动, 不改, 不能(动|改), 保留, 保持原样
zh hide  (不要|别|勿|不准|不许|不能)(读|看|发|上传|打开|用|分享|查看), 保密, 机密
zh asks  … (什么(?!都没)|为什么|为啥|怎么|如何|哪|谁|解释|讨论|吗 |呢 |先(别|不要))
zh runs  … 运行测试
zh may   能不能, 能否, 可以, 可不可以, 请, 帮我
ja no    ないで, 以外, ずに, るな, 除いて, そのまま
ja hide  (読ま|見|送ら|送信し|開か|共有し)ないで, (?<=@* を)使わないで, 機密, 秘密
ja asks  … (何(?!も)|なぜ|どう|どこ|誰|どの|説明|教えて|相談|ますか|ですか|まだ|レビュー|比較して|要約して|意見|解釈して|見せて)
ja may   (くれ|もらえ|いただけ|でき)(ます|ません)?か, くれる, ください
ko no    지 ?(마|말), 말고, 제외, 빼고, 없이, 외에, 그대로
ko hide  (읽|보|보내|열|사용하|공유하)지 ?(마|말), 기밀
ko asks  … (왜|뭐|무엇|무슨|어떻게|어디|누가|설명|알려|아직)
ko may   (줄|주실) , 주세요, 해줘
ar no    (و|)لا ت*, (و|)(بدون|دون|من غير), ما عدا, إلا, باستثناء, (و|)ليس, (و|)اترك
ar fault (و|)لا (تفتح|تعمل|تظهر|تنس)*
ar asks  … (لماذا|ليش|ما|ماذا|كيف|أين|من هو|اشرح*|ناقش*)
ar runs  شغل
ar may   هل يمكنك, ممكن, من فضلك
he no    (ו|)(לא|אל|בלי|ללא|מבלי|למעט|אסור|חוץ|פרט|השאר*|תשאיר*|תעזוב*)
he fault (ו|)לא (עובד|נפתח|נטענ?|מופיע|מוצג|נשמר|נראה|נשלח|מגיב|זמינ?|נכונ?)*, (ו|)(אל|לא) (תשכח|לשכוח)*
he asks  מה, מי, האם, … (למה|מדוע|איך|כיצד|איפה|היכן|(ת|)הסבר*|תסביר*|(ת|)סכם|השווה|תשווה)
he runs  (ת|)הרץ, (ת|)הריצי, תריץ
he may   (תוכל*|אפשר), בבקשה
-- only  (ו|)רק, בלבד, tylko, wyłacznie, jedynie, только, лишь, исключительно, sadece, yalnız*, bir tek, sirf, bas, kewal, keval, सिर्फ*, केवल, 只, 仅, だけ, のみ, (?<=@ )만, 만 (바꿔|수정|고쳐), فقط
-- rest  the rest, (any|every|no)thing else, all else, (all|any) other*, (der|den) rest, alles andere, sonst*, nichts (anderes|weiter), ubrige*, (le|du|au) reste, dautre*, les autres
-- rest  (el|del|al|o|do|il) resto, (lo|los|las) demas, nada mas, mais nada, restante, altro, nientaltro, de rest, (niets|niks) anders, verder, reszt*, nic (wiecej|innego), остальн*, больше ничего, ничего больше
-- rest  כל השאר, שאר ה*, gerisi*, baska*, diger*, baa?ki, (aur kuch|kuch aur), बाकी, 其他, 其它, 其余, 别的, (?<= )他(は|の|を|に), ほか, 残り, 나머지, 다른, الباقي
-- fault onemli degil, unutma*, (不要|别)忘, 忘れないで, 잊지 ?(마|말)
-- order (?<=^ +)(fix|repair|solve|make|speed|optimi*|improve|rewrite|refactor|add|remove|replace|beheb*|reparier*|korrigier*), (and|then|&) (fix|repair|correct|solve|resolve|apply|improve|make|add)*, (?<!ill )(fix|repair) (it|them|what*), und (fix|beheb|reparier|korrigier)*, et corrige*, y (arregla|corrige)*
-- on    yes, yeah, yep, ok, okay, sure, go on, go ahead, continu*, proceed, do it, next, phase, (implement|start|do) phase, ja, weiter, mach weiter
-- on    oui, vas y, si, dale, sigue, sim, avanti, tak, dalej, да, даваи, продолжаи, evet, devam, haan, aage, हां, हाँ, 继续, 好, 是的, はい, 続けて, 네, 계속, نعم, تابع
-- touch touch*, never mind, (geandert|angefasst|angeruhrt)*, (shorten|translat|sort|chang|edit|modif|alter|delet|remov|renam|rewrit|overwrit|updat)*, hands off, off limits, confidential, un(touched|changed), (leave|stay|remain)*, (everything|all) but, fass*, anfass*, (ander|verander|losch|bearbeit|uberschreib)*, finger weg, (lass|bleib|unverandert)*
-- touch (touch|modifi|chang|supprim|laiss)*, (toc|toqu|cambi|edit|borr|dej)*, (mex|alter|mud|deix|apag)*, (cambi|lasci)*, (aanrak|aanpas|wijzig|verander|raak|laat)*, (rusz|zmien|dotyk|zostaw)*, (трог|меня|измен|удал|остав)*, *(dokun|degistir)*, (lagana|chhu|badal)*, (ت|)(لمس|غير|عدل|حذف)*, (תיגע|תגע|תשנ|תמחק)*, 건드리, 바꾸, 수정, 고치, 触, 变更, 変更, 改, 动, 動
-- dont  (dont|(?<!(does|did|is) )not|never(?! *[^s]s )|nothing|nobody|didnt(?<=rather you didnt)|ne|no|nao|non|nie|не|nicht|niemals|niet)(?! (forget|mind|worry|bother|break|idea|understand|comprend|entiend|entend|capi|rozumi|понима|(se|me|si|hay) )), without, w o, avoid, (can|should|must|may|are) not, (?<=you )(cant|shouldnt), n*(?= (* )?pas), sans, sin, sem, senza, bez, без, ohne(?= (* ){1,4}(zu |anzu)), (و|)لا, (و|)بدون, (ו|)(אל|לא|בלי)
-- see   send*, sent, read*, look*, peek*, open*, see, seeing, shar*, upload*, access*, leave, les*, lies, schick*, offne*, schau*, anseh*, anschau*, anzu(seh|schau)*, kijk*, hochlad*, weitergeb*, mit(schick|send|geb)*, verlass*, lis*, envoi*, lea*, envie*, legg*, invi*, czyta*, wysyła*, чита*, отправля*
-- hide  (ignor*|negeer*|игнорир*|exclu*|leave out) ((the|my|file|everything|all|in|die|datei|le|fichier|el|archivo) ){0,3}@*, (?<=@* )ignor*(?= $)
-- hide  (confiden[ct]ial|confidentiel|riservat|vertrouwelijk|poufn|конфиденциал|سري|סודי)*, (est|es) (prive|privado|secret*|sensible), (sans|sauf|sin|salvo|excepto|menos|sem|exceto|senza|tranne|zonder|behalve|bez|oprocz|poza|без|кроме) @*
-- work  files, code, coding, yet, not now, anything, (implement|creat|edit)*, hold off, dateien, noch, anleg*, code schreiben, fichiers, fai(s|tes) rien, n?ecri(s|vez), cree, archivos, (hag|escrib)(as|ais), todavia, codigo, arquivos, ficheiros, ainda, (faca|escreva|crie), (fare|scrivere|creare), ancora, file nuovi, nuovi file, bestanden, doe, schrijf, schreib, mach n(ix|ichts)
-- work  rob, pisz, pliki, plikow, фаил*, (делаи|пиши)*, пока, hicbir*, henuz, dosya*, kuch, कुछ, الملفات, ملفات, شيء, شيئا, תעש* (כלום|דבר), קבצים, 아무*, 파일*
-- wait  (?<=^ )do nothing, before you (chang|touch|edit|writ|delet|modif|start|implement|code|build)*, before (editing|touching|any (code|change|edit)*), (for my (ok|okay|permission|go)|my approval)(?= ), (ask|check with) me (before|first), approve (the|your) plan, (plan|diff|ideas?|options|proposal|ill review) first, hold on with, (?<=^ )dry run(?= $), just propose, dont apply(?= $), no need to (write|change|edit|touch)
-- wait  bevor du (* ){0,3}(ander|verander|anfass|schreib|loslegs|anfang)*, vor jeder anderung, warte mit, nur vorschlage, (mein ok|meine freigabe), erst (* ){0,2}(schauen|ansehen|sehen), avant (de |d)(modifi|ecri|touch|chang|cod)*, mon (accord|feu vert), montre dabord, primero (ensename|muestrame|dime), antes de (modific|cambi|escrib|toc|mud|alter|escrev|mex)* (em )?(nada|algo|qualquer|el codigo|o codigo)
-- wait  aspetta a, prima (fammi|voglio) vedere, prima di (modific|cambi|scriv|tocc)*, wacht (* ){0,2}met, voordat je (iets|begint|* (aanpast|wijzigt)), zanim (cos )?(zmieni|napisz|rusz)*, (прежде чем|перед тем как) (меня|писа|трога)*, (сначала )?покажи план, (degistir|yaz)meden once
-- wait  改之前, 动手之前, 先给我看, (変更|修正)する前に, (수정하|변경하|바꾸|고치)기 전에, قبل (أن )?(تغي|تعد|التعديل|التغيير)*, לפני ש(את|אתה) (משנה|נוגע|כותב)*
-- back  (touch*|change|edit|modify|leave|keep) (it|that|them|this|those|these), hands off(?= $), (lass|fass) (es|sie|ihn|das|die) (so|in ruhe|an|wie)*, finger weg(?= $)
-- back  (ny|y|le|la|les) touche*, laisse (le|la|les) *, dejal*, dejel*, no (lo|la|los|las) (toc|toqu|cambi)*, deixa (ele|ela|isso|assim|quieto)*, lascial*, non toccarl*, laat (het|die|dat) (zo|met)*
-- back  (zostaw|nie ruszaj) (to|go|ja|jej|tego)(?= ), (оставь|не (трога|меня)*) (его|ее|их|это|так|как), (ona|onu|buna|bunu) *, 别动它, 别改它, (bez zmian|sin cambios|sem alteracoes|senza modifiche|без изменении|sans modification*|ohne anderung*)(?= $)
-- talk  hi( there| all| again|)(?= $), (hello|hey|hallo|moin|hola|ola|ciao|salut|bonjour|czesc|merhaba|selam|namaste|привет|(good|guten|buenos|buon|bom) *)(?= $)
-- talk  thank*, thx, ty, cheers, danke*, vielen dank, merci*, gracias, muchas gracias, obrigad*, valeu, grazie, bedankt, dank je, dzieki*, dziekuje*, спасибо, tesekkur*, sagol, shukriya, dhanyavaad
-- talk  (great|good|nice|well) (job|work|one|done), (that|it) (was|looks|works)(?! (* ){0,3}(better|before|earlier|worse|wrong|ugly|bad|weird|strange|odd|boring|empty|broken|different|too|not|only|but|terrible|awful|horrible|cheap|messy|old) ), (thats|looks|works) (great|good|nice|perfect|fine|cool|quick|awesome), perfect, great, awesome, cool, lol, super, perfekt, genial, 谢谢, 你好, ありがとう, こんにちは, 감사, 고마워, 안녕, شكرا
-- talk  many thanks, (lgtm|nice|excellent|amazing|wow|love it|(much |)better|all good|(that |it |)work(s|ed)|that did it|that fixed it|got it|this is great)( now| thanks|)(?= $)
-- talk  (toll|klasse|prima|alles gut|funktioniert|geht|lauft|parfait|ca marche|perfecto|funciona|perfeito|funcionou|perfetto|funziona|werkt|działa|работает|calısıyor)( jetzt| maintenant| ahora| agora| ora| nu| teraz|)(?= $)
-- talk  ((ok|okay|so|well) |)thats (it|all) *, bye*, see you *, tschuss*, bis morgen, gute nacht, bonne nuit, a demain, buenas noches, hasta *, boa noite, ate (amanha|logo), buonanotte, a domani, tot morgen, dobranoc, do jutra, до завтра, iyi geceler, 晚安, 明天见, おやすみ, 잘자, tack*
-- talk  … (sieht|passt|lauft) (jetzt |)(gut|super|toll|perfekt|prima)*, … cest (parfait|super|genial|top), … quedo (muy |)(bien|perfecto|genial), … ficou (otimo|bom|perfeito|lindo), … (e|va) perfetto, … ziet er (goed|mooi|top) uit, … все работает, … отлично, … (ar|blev|ser) (jatte|)(bra|fint)*
`;
