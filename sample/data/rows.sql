-- The shop's first rows: 6 suppliers, 120 products, 240 customers and 600 orders. They are combined from short lists
-- by arithmetic, so every installation gets the same ones.

CREATE TEMP VIEW COUNTER AS
WITH RECURSIVE NUMBERS(N) AS (SELECT 0 UNION ALL SELECT N+1 FROM NUMBERS WHERE N<599) SELECT N FROM NUMBERS;

INSERT INTO SUPPLIERS VALUES
  (1,'Papeterie du Rhône','14 quai Saint-Vincent','69001','Lyon','FR'),
  (2,'Inkwell & Sons','27 Canal Wharf','LS11 5PS','Leeds','GB'),
  (3,'Carta Bella','Via dei Serragli 48','50124','Firenze','IT'),
  (4,'Atelier Plume d''Or','5 rue du Marché','1204','Genève','CH'),
  (5,'Northern Desk Supply','310 rue Saint-Paul','H2Y 2A3','Montréal','CA'),
  (6,'Reliures Van Damme','62 rue Haute','1000','Bruxelles','BE');
INSERT INTO CONTACTS VALUES
  (1,'Hélène Roche','+33 4 65 71 10 20','helene@rhone.example'),
  (1,'Marc Aubry','+33 4 65 71 10 21','marc@rhone.example'),
  (2,'Judith Pike','+44 113 496 0120','judith@inkwell.example'),
  (2,'Owen Marsh','+44 113 496 0121','owen@inkwell.example'),
  (3,'Giulia Conti',NULL,'giulia@cartabella.example'),
  (4,'Luc Favre',NULL,'luc@plumedor.example'),
  (5,'Ève Gagnon','+1 514 555 0142','eve@northerndesk.example'),
  (6,'Pieter Claes',NULL,'pieter@vandamme.example');

INSERT INTO PRODUCTS(PRODUCT_ID,NAME,CATEGORY,SUPPLIER_ID,PRICE,STOCK,NOTE,UNIT,TAX)
WITH ARTICLE(A,NAME,CATEGORY,SUPPLIER,PRICE,NOTE) AS (VALUES
  (0,'Notebook A5, ruled','N',1,6.5,'96 pages of ivory paper, 90 g.'), (1,'Notebook A4, squared','N',1,9.8,NULL),
  (2,'Sketchbook A4','N',6,14.9,'Sewn; lies flat when open.'), (3,'Pocket diary','N',6,12.4,NULL),
  (4,'Leather journal','N',6,39,NULL), (5,'Fountain pen, fine','W',4,48,'Steel nib. Takes bottled ink.'),
  (6,'Fountain pen, broad','W',4,52,NULL), (7,'Ballpoint pen','W',2,3.2,NULL),
  (8,'Mechanical pencil','W',2,7.6,NULL), (9,'Brush pen','W',4,4.9,NULL),
  (10,'Ink, 50 ml','I',2,11.25,'Washable; safe for all fountain pens.'), (11,'Cartridges, box of 12','I',2,4.5,NULL),
  (12,'Stamp pad','I',2,5.75,NULL), (13,'Envelopes C6, pack of 25','P',3,8.5,NULL),
  (14,'Letter paper, 50 sheets','P',3,13.6,'Hand-made, with deckle edges.'), (15,'Gift wrap, roll','P',3,3.95,NULL),
  (16,'Desk blotter','D',5,27.5,NULL), (17,'Ring binder','D',5,5.4,NULL), (18,'Pencil case','D',5,16.8,NULL),
  (19,'Sealing wax','D',3,6.2,NULL)),
COLOUR(C,NAME) AS (VALUES (0,'black'), (1,'night blue'), (2,'burgundy'), (3,'forest green'), (4,'ochre'), (5,'grey'))
SELECT 101+6*A+C,ARTICLE.NAME||', '||COLOUR.NAME,CATEGORY,SUPPLIER,PRICE,(A*53+C*31+40)%180,NOTE,
  CASE WHEN ARTICLE.NAME LIKE '%box%' THEN 'BX' WHEN ARTICLE.NAME LIKE '%pack%' THEN 'PK'
    WHEN ARTICLE.NAME LIKE '%roll%' THEN 'RL' WHEN ARTICLE.NAME LIKE '%ml' THEN 'BT' ELSE 'PC' END,
  IIF(CATEGORY='N',5.5,20)
FROM ARTICLE,COLOUR;
-- A number of the shop's own: 20, the product's, and a check digit, which counts every second digit three times.
UPDATE PRODUCTS SET BARCODE='200000000'||PRODUCT_ID||
  ((8+7*(PRODUCT_ID/100)+9*(PRODUCT_ID/10%10)+7*(PRODUCT_ID%10))%10);

INSERT INTO CUSTOMERS(CUSTOMER_ID,NAME,STREET,POSTCODE,CITY,COUNTRY,PHONE,EMAIL,SINCE,LANGUAGE,NEWSLETTER)
WITH FIRST(F,NAME) AS (VALUES
  (0,'Élodie'), (1,'Thomas'), (2,'Marie'), (3,'Oliver'), (4,'Chloé'), (5,'Hugo'), (6,'Grace'), (7,'François'),
  (8,'Sofia'), (9,'Daniel'), (10,'Inès'), (11,'Samuel'), (12,'Alice'), (13,'Noé'), (14,'Hannah'), (15,'Karim'),
  (16,'Léa')),
LAST(L,NAME) AS (VALUES
  (0,'Garnier'), (1,'Whitfield'), (2,'Tremblay'), (3,'Bennett'), (4,'Lambert'), (5,'Rossi'), (6,'Okafor'),
  (7,'Dubois'), (8,'Hartley'), (9,'Meyer'), (10,'Benali'), (11,'Clarke'), (12,'Fontaine'), (13,'Janssens'),
  (14,'Nguyen'), (15,'Sinclair'), (16,'Perrin'), (17,'Walsh'), (18,'Marchand')),
PLACE(P,STREET,POSTCODE,CITY,COUNTRY,PHONE) AS (VALUES
  (0,'rue des Tanneurs','69005','Lyon','FR','+33 4 65 71 2'), (1,'Mill Lane','LS1 4AP','Leeds','GB','+44 113 496 0'),
  (2,'avenue Laurier','H2T 2N7','Montréal','CA','+1 514 555 0'),
  (3,'Park Street','BS1 5NF','Bristol','GB','+44 117 496 0'),
  (4,'rue Oberkampf','75011','Paris','FR','+33 1 99 00 3'), (5,'place Carnot','1000','Bruxelles','BE',NULL),
  (6,'rue du Lac','1003','Lausanne','CH',NULL), (7,'quai de la Fosse','44000','Nantes','FR','+33 2 61 91 4'),
  (8,'Rose Street','EH2 2PR','Edinburgh','GB','+44 131 496 0'),
  (9,'cours Victor-Hugo','33000','Bordeaux','FR','+33 5 36 49 5'),
  (10,'rue Mercière','69002','Lyon','FR','+33 4 65 71 6'))
SELECT 1001+N,FIRST.NAME||' '||LAST.NAME,(N*7%58+12)||' '||STREET,POSTCODE,CITY,COUNTRY,PHONE||(100+N*37%100),
  LOWER(LAST.NAME)||(N%90+10)||'@mail.example',DATE('2019-03-14','+'||(N*7)||' days'),
  IIF(COUNTRY='GB','E','F'),N%3=0
FROM COUNTER JOIN FIRST ON F=N%17 JOIN LAST ON L=N%19 JOIN PLACE ON P=N%11 WHERE N<240;

-- Every third order comes from one of twenty regulars.
INSERT INTO ORDERS(ORDER_ID,CUSTOMER_ID,ORDERED,STATUS,SHIPPING,NOTE,DELIVERY)
SELECT 5001+N,1001+IIF(N%3=0,N/3%20,N*101%240),DATE('2024-01-08','+'||(N*7/6)||' days'),
  CASE WHEN N>=585 THEN 'N' WHEN N>=570 THEN 'P' ELSE 'S' END,SUBSTR('PPEPCPC',N%7+1,1),
  CASE N%13 WHEN 1 THEN 'A present: please wrap it, and leave the invoice out.'
    WHEN 5 THEN 'Livrer après 17 h, s''il vous plaît.' WHEN 9 THEN 'Ring twice.' END,
  IIF(N%7 IN (0,1,2,4),DATE('2024-01-08','+'||(N*7/6+3)||' days'),NULL)
FROM COUNTER;

INSERT INTO ORDER_LINES(ORDER_ID,LINE_NO,PRODUCT_ID,QUANTITY,PRICE)
WITH LINE(L) AS (VALUES (1), (2), (3), (4), (5), (6), (7))
SELECT 5001+N,L,PRODUCT_ID,1+(N*L+L*L)%IIF(PRICE<10,12,3),PRICE
FROM COUNTER JOIN LINE ON L<=2+N*5%6+N%2*(N%5=4)*4 JOIN PRODUCTS ON PRODUCT_ID=101+(N*N/7+N*11+L*43)%120;

UPDATE ORDERS SET TOTAL=(SELECT ROUND(SUM(QUANTITY*PRICE),2) FROM ORDER_LINES WHERE ORDER_ID=ORDERS.ORDER_ID);
